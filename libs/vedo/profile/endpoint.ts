import { asTrimmedText, isPort, parseUrl } from '@/utils/common/check';

/**
 * The one address policy of every record of a profile: nothing in a node's configuration
 * may point the engine into the phone or its local network.
 */
interface AddressOptions {
  allowLoopback?: boolean;
}

const IPV4 = /^\d{1,3}(?:\.\d{1,3}){3}$/;
const IPV6 = /^[0-9a-f.]*:[0-9a-f:.]*$/;
const IPV6_LOOPBACK = ['::1', '0:0:0:0:0:0:0:1'];
/** Link-local, unique local and multicast. */
const IPV6_LOCAL = /^(?:fe[89ab]|f[cdf])/;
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

function ipv4Octets(address: string): number[] | null {
  const octets = IPV4.test(address) ? address.split('.').map(Number) : [];
  return octets.length > 0 && octets.every((octet) => octet <= 255) ? octets : null;
}

const hostForm = (address: string) => address.toLowerCase().replace(/\.$/, '');

export function isLoopbackEndpointAddress(value: unknown): boolean {
  const address = normalizeEndpointAddress(value);
  if (!address) return false;
  const host = hostForm(address);
  return host === 'localhost' || IPV6_LOOPBACK.includes(host) || ipv4Octets(address)?.[0] === 127;
}

function isPublicIpv4([first = 0, second = 0]: readonly number[]): boolean {
  if (first === 0 || first === 10 || first >= 224) return false;
  if (first === 172) return second < 16 || second > 31;
  return !(first === 169 && second === 254) && !(first === 192 && second === 168);
}

export function isSafeEndpointAddress(value: unknown, allowLoopback = false): boolean {
  const address = normalizeEndpointAddress(value);
  if (!address) return false;
  if (isLoopbackEndpointAddress(address)) return allowLoopback;
  const octets = ipv4Octets(address);
  if (octets) return isPublicIpv4(octets);
  const literal = address.toLowerCase();
  if (IPV6.test(literal)) return literal !== '::' && !IPV6_LOCAL.test(literal);
  const name = hostForm(address);
  return DNS_NAME.test(name) && !name.endsWith('.local');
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
