import { asTrimmedText, isPort, parseUrl } from '@/utils/common/check';
import { embeddedIpv4, ipv4Octets, ipv6Groups } from './ip-literal';

/**
 * The one address policy of every record of a profile: nothing in a node's configuration
 * may point the engine into the phone or its local network.
 */
interface AddressOptions {
  allowLoopback?: boolean;
}

/** Resolvers take these for IPv4 addresses too: "10.1" is 10.0.0.1, and so is "012.0.0.1". */
const NUMERIC_NAME = /(?:^|\.)(?:\d+|0x[\da-f]*)$/;
const DNS_NAME = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?(?:\.[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?)+$/;

/** A port given as a number or as text; the fallback for anything else. */
export function normalizePortNumber<F>(value: unknown, fallback: F): number | F {
  const port = typeof value === 'string' ? Number(value.trim()) : value;
  return isPort(port) ? port : fallback;
}

/** The trimmed address, an IPv6 literal without its brackets. */
export function normalizeEndpointAddress(value: unknown): string | null {
  const text = asTrimmedText(value);
  if (!text?.startsWith('[') || !text.endsWith(']') || !text.includes(':')) return text;
  return asTrimmedText(text.slice(1, -1));
}

interface Host {
  /** Without the dot that may end it. */
  name: string;
  /** Also of an IPv6 address that stands for an IPv4 one. */
  ipv4: readonly number[] | null;
  ipv6: readonly number[] | null;
}

function readHost(value: unknown): Host | null {
  const name = normalizeEndpointAddress(value)?.toLowerCase().replace(/\.$/, '');
  if (!name) return null;
  const ipv6 = name.includes(':') ? ipv6Groups(name) : null;
  return { name, ipv6, ipv4: ipv6 ? embeddedIpv4(ipv6) : ipv4Octets(name) };
}

const isLoopback = ({ name, ipv4, ipv6 }: Host) =>
  name === 'localhost' || ipv4?.[0] === 127 || ipv6?.join(':') === '0:0:0:0:0:0:0:1';

export function isLoopbackEndpointAddress(value: unknown): boolean {
  const host = readHost(value);
  return host !== null && isLoopback(host);
}

function isPublicIpv4([first = 0, second = 0]: readonly number[]): boolean {
  if (first === 0 || first === 10 || first >= 224) return false;
  if (first === 172) return second < 16 || second > 31;
  return !(first === 169 && second === 254) && !(first === 192 && second === 168);
}

/** Neither link-local, unique local nor multicast. */
const isPublicIpv6 = ([first = 0]: readonly number[]) =>
  (first & 0xffc0) !== 0xfe80 && (first & 0xfe00) !== 0xfc00 && first < 0xff00;

export function isSafeEndpointAddress(value: unknown, allowLoopback = false): boolean {
  const host = readHost(value);
  if (!host) return false;
  if (isLoopback(host)) return allowLoopback;
  if (host.ipv4) return isPublicIpv4(host.ipv4);
  if (host.ipv6) return isPublicIpv6(host.ipv6);
  return DNS_NAME.test(host.name) && !NUMERIC_NAME.test(host.name) && !host.name.endsWith('.local');
}

export function isValidServerName(name: unknown, { allowLoopback }: AddressOptions = {}): boolean {
  return isSafeEndpointAddress(name, allowLoopback === true);
}

export function isValidEndpoint(address: unknown, port: unknown, { allowLoopback }: AddressOptions = {}): boolean {
  return isPort(port) && isSafeEndpointAddress(address, allowLoopback === true);
}

/** The normalised address when it can be dialled with the port; a loopback address only where that is allowed. */
export function dialable(value: unknown, port: unknown, options?: AddressOptions): string | null {
  return isValidEndpoint(value, port, options) ? normalizeEndpointAddress(value) : null;
}

export function serverName(value: unknown): string | null {
  return isValidServerName(value) ? normalizeEndpointAddress(value) : null;
}

export function normalizeWsPath(value: unknown): string {
  const path = asTrimmedText(value) ?? '/';
  return path.startsWith('/') ? path : `/${path}`;
}

/** An https URL without credentials whose host may be dialled, in its serialised form. */
export function normalizeUrltestUrl(value: unknown): string | null {
  const url = parseUrl(asTrimmedText(value));
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') return null;
  return isValidServerName(url.hostname) ? url.href : null;
}
