/*
 * Decides whether the network forges DNS answers for the search site by comparing a system lookup
 * with an encrypted one. A third lookup, of a control domain with known ranges, runs beside them
 * and gates the verdict: `compareLegs` is consulted only once a control address lies where it
 * should. If the first control list gives nothing, a second is tried, and whatever `detect` throws
 * becomes an ambiguous verdict.
 */
import { DNS_CONTROL_DOMAIN, SEARCH_SITE_HOST } from '@/settings/preflight';
import { C13_SECONDARY_DOH_ALT_PORT_ENDPOINTS } from '@/settings/resolvers';
import { errorMessage } from '@/utils/common/check';
import { matchCidr, whichCidr } from '@/utils/common/cidr';
import { getLastCarrierSnapshot } from '@/utils/telemetry/carrier';
import { probeDohResolveA, probeDohResolveACompound, probeSystemResolveA } from './dns-probes';
import {
  KNOWN_CLOUDFLARE_CIDRS,
  KNOWN_CN_CARRIER_CIDRS,
  KNOWN_GFW_POISON_CIDRS,
  KNOWN_GOOGLE_CIDRS,
} from './known-ranges';
import type { DnsPoisonVerdict } from './types';

type Ruling = Pick<DnsPoisonVerdict, 'verdict' | 'note' | 'attributedCidr'>;

/**
 * Tried in this order, so the first table wins for an address that both hold.
 */
const FORGERS = [
  { verdict: 'cnGfwPoison', ranges: KNOWN_GFW_POISON_CIDRS, noteAlone: 'doh_unavailable_system_in_gfw_poison_cidr' },
  { verdict: 'carrierHijack', ranges: KNOWN_CN_CARRIER_CIDRS, noteAlone: 'doh_unavailable_system_in_cn_carrier_cidr' },
] as const;

export const NO_ANSWERS = { verdict: 'ambiguous', systemIp: null, doHIp: null, controlIp: null } as const;

const ambiguous = (note: string): Ruling => ({ verdict: 'ambiguous', note });

function compareLegs(systemIp: string | null, doHIp: string | null): Ruling {
  if (!systemIp) return ambiguous(doHIp ? 'system_resolve_failed' : 'both_legs_failed');
  const trueRange = whichCidr(systemIp, KNOWN_GOOGLE_CIDRS);
  // Equal answers are settled here, before the forgers' ranges: agreement outside Google's ranges
  // is ambiguous even if the address is a known poison one.
  if (systemIp === doHIp) {
    return trueRange ? { verdict: 'clean', attributedCidr: trueRange } : ambiguous('legs_agree_unknown_cidr');
  }
  for (const { verdict, ranges, noteAlone } of FORGERS) {
    const attributedCidr = whichCidr(systemIp, ranges);
    // The system address alone is enough to blame a forger. The note is added only when there was
    // no encrypted answer to compare with.
    if (attributedCidr) return { verdict, attributedCidr, ...(!doHIp && { note: noteAlone }) };
  }
  if (!doHIp) return ambiguous('doh_unavailable_system_unknown_cidr');
  // Two different addresses are normal for a large site, but only if both lie in Google's ranges.
  if (!trueRange || !matchCidr(doHIp, KNOWN_GOOGLE_CIDRS)) return ambiguous('legs_disagree_system_unknown_cidr');
  return { verdict: 'clean', attributedCidr: trueRange, note: 'legs_both_google_cidr_roundrobin' };
}

async function detect(startedAt: number): Promise<DnsPoisonVerdict> {
  const [systemIp, doHIp, controlIp] = await Promise.all([
    probeSystemResolveA(SEARCH_SITE_HOST),
    probeDohResolveA(SEARCH_SITE_HOST),
    probeDohResolveACompound(DNS_CONTROL_DOMAIN),
  ]);
  // The latency is fixed here, so it leaves out the time of a second control lookup.
  const found = { systemIp, doHIp, controlIp, latencyMs: Date.now() - startedAt, fallbackTransport: 'doh443' } as const;
  if (controlIp) {
    const isControlSound = matchCidr(controlIp, KNOWN_CLOUDFLARE_CIDRS);
    const ruling = isControlSound ? compareLegs(systemIp, doHIp) : ambiguous(`control_doh_unexpected_ip:${controlIp}`);
    return { ...ruling, ...found };
  }
  const secondIp = await probeDohResolveACompound(DNS_CONTROL_DOMAIN, C13_SECONDARY_DOH_ALT_PORT_ENDPOINTS);
  // An address outside the expected ranges counts as no answer, and `controlIp` stays null.
  if (!secondIp || !matchCidr(secondIp, KNOWN_CLOUDFLARE_CIDRS)) {
    return { ...ambiguous('control_doh_unreachable'), ...found };
  }
  const control = { controlIp: secondIp, secondaryControlUsed: true, fallbackTransport: 'doh-alt-port' } as const;
  // `control` must be spread last, to replace the null address and the transport in `found`.
  return { ...compareLegs(systemIp, doHIp), ...found, ...control };
}

/** Whether this network forges the search engine's address. It says so only where encrypted DNS is seen to work. */
export async function runDnsPoisonDetect(): Promise<DnsPoisonVerdict> {
  const startedAt = Date.now();
  const carrierSlug = getLastCarrierSnapshot()?.info.carrierSlug;
  const verdict = await detect(startedAt).catch((error: unknown): DnsPoisonVerdict => ({
    ...NO_ANSWERS,
    latencyMs: Date.now() - startedAt,
    errorKind: errorMessage(error).slice(0, 100),
    note: 'unhandled_throw',
    fallbackTransport: 'doh443',
    secondaryControlUsed: false,
  }));
  return carrierSlug ? { ...verdict, carrierSlug } : verdict;
}
