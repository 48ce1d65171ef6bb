/*
 * Reaches a verdict from evidence already gathered, without any request of its own. The probed
 * address is tried first, then the raw one, then the bytes carried; the first that holds verifies
 * the tunnel, and otherwise `whyNot` names the reason. Each outcome is logged.
 */
import { logApp } from '@/utils/logger';
import { computeThroughputSplitGained } from '@/utils/tunnel/engine';
import { carriedTraffic, type Evidence } from './evidence';
import { briefly, unverified, verified } from './results';
import type { SoftValidationReason, SoftValidationResult } from './types';

/**
 * True also when nothing contradicts: no address, or no list. Callers that need an address must
 * therefore check for null themselves.
 */
const matchesExpectedExitIp = (ip: string | null, expected: readonly string[]) =>
  ip === null || expected.length === 0 || expected.includes(ip);

const isAcceptableVpnExitIp = (ip: string | null, previousIp: string | null, expected: readonly string[]) =>
  ip !== null && ip !== previousIp && matchesExpectedExitIp(ip, expected);

/** The verdict on a node whose exits, where they are known, are the only right ones. */
export function judgeListedExit(
  evidence: Evidence,
  previousIp: string | null,
  expected: readonly string[],
): SoftValidationResult {
  const { probeIp, rawIp } = evidence;
  // With nothing to compare it to and not a byte counted, an address may as well be the phone's own.
  const hasTunnelEvidence = previousIp !== null || expected.length > 0 || evidence.throughputBytesGained > 0;
  const isExit = (ip: string | null) => hasTunnelEvidence && isAcceptableVpnExitIp(ip, previousIp, expected);

  if (isExit(probeIp)) {
    logApp('info', '[PublicIP] soft validation pass via service probe', briefly(evidence));
    return verified('service-probe-ok', evidence);
  }
  // Reached also when the service gave an address that did not qualify. `verified` would put that
  // one first, so `ip` is overwritten with the raw one.
  if (isExit(rawIp)) {
    logApp('info', '[PublicIP] soft validation pass via raw-ip probe', briefly(evidence));
    return { ...verified('raw-ip-probe-ok', evidence), ip: rawIp };
  }
  const split = computeThroughputSplitGained(evidence.baselineThroughput, evidence.finalThroughput);
  // Takes at least 1,024 bytes; 500 would back an address above but not pass here.
  if (carriedTraffic(evidence)) {
    logApp('info', '[PublicIP] soft validation pass via throughput delta', { ...evidence, ...split });
    return verified('throughput-delta-ok', evidence);
  }

  // The order matters: an unchanged address missing from the list fits two reasons and is reported
  // as the underlay's. `unknown` is left for a missing service address with a raw one that did not
  // qualify.
  function whyNot(): SoftValidationReason {
    if (probeIp === null && rawIp === null) return 'all-probes-failed';
    if (probeIp !== null && probeIp === previousIp) return 'same-ip-as-underlay';
    if (!matchesExpectedExitIp(probeIp, expected)) return 'unexpected-exit-ip';
    return hasTunnelEvidence ? 'unknown' : 'ip-signal-without-tunnel-evidence';
  }
  const reason = whyNot();
  const data = { ...briefly(evidence), ...split, expectedExitIps: expected, reason };
  logApp('warn', '[PublicIP] soft validation unverified (NOT closing VPN)', data);
  return unverified(reason, evidence);
}
