/*
 * Turns a dialled hostname and address, or an exit address, into a coarse verdict by comparing
 * text with lists from the settings.
 */
import {
  CN_REVERSE_PROXY_SUSPECT_CIDR,
  DATACENTER_EXIT_PREFIXES,
  GOOGLE_FAMILY_NAMES,
} from '@/settings/address-classes';
import { asTrimmedText } from '@/utils/common/check';
import { beginsWithAny } from './prefixes';

/**
 * A listed name counts anywhere in the hostname. Only the hostname is lowered, so the list entries
 * must be in lower case.
 */
export const matchesGoogleFamilyHostname = (hostname: string): boolean =>
  GOOGLE_FAMILY_NAMES.some((name) => hostname.toLowerCase().includes(name));

/** Whether a Google-family host was dialled to an address inside a suspect carrier network. */
export function deriveCarrierReverseProxySuspected(dial: { hostname?: unknown; dialedIp?: unknown }): boolean {
  const { hostname, dialedIp } = dial;
  // False therefore also covers a dial whose name or address is not known.
  if (typeof hostname !== 'string' || typeof dialedIp !== 'string') return false;
  return matchesGoogleFamilyHostname(hostname) && beginsWithAny(dialedIp, CN_REVERSE_PROXY_SUSPECT_CIDR);
}

type ExitIpClass = 'as16509_datacenter' | 'unknown';

export function deriveExitIpClassFromIp(ip: unknown): ExitIpClass {
  return beginsWithAny(asTrimmedText(ip) ?? '', DATACENTER_EXIT_PREFIXES) ? 'as16509_datacenter' : 'unknown';
}
