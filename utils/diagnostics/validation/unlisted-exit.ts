/*
 * Judges a tunnel whose exit address cannot be compared to a list. A changed address settles it at
 * once; otherwise enough traffic must have flowed and a request to Google decides. Failed requests
 * are counted in the module across calls, so the same evidence can get a different verdict
 * depending on earlier checks.
 */
import { logApp } from '@/utils/logger';
import { announceYoutubeStillBroken } from '@/utils/diagnostics/events';
import { probeGoogleReachHttpOnce, type ReachGateOutcome } from '@/utils/diagnostics/google-reach';
import { isVpnProbeScopeActive, type VpnProbeScope } from '@/utils/probes/scope';
import { carriedTraffic, type Evidence } from './evidence';
import { briefly, CANCELLED, unverified, verified } from './results';
import type { SoftValidationResult } from './types';

const REACH_GATE_TIMEOUT_MS = 5_000;
/**
 * A single failure is tolerated: the first raises the count to 1 and the tunnel still passes, the
 * second in a row makes it 2 and does not.
 */
const REACH_GATE_FAIL_THRESHOLD = 2;

/** Across checks, nodes and tunnels: only a gate that passes resets it. */
let consecutiveFails = 0;

function countGate({ ok, latencyMs, errorKind }: ReachGateOutcome, { throughputBytesGained }: Evidence): void {
  const previousConsecutiveFails = consecutiveFails;
  consecutiveFails = ok ? 0 : consecutiveFails + 1;
  if (!ok) {
    const threshold = REACH_GATE_FAIL_THRESHOLD;
    const data = { throughputBytesGained, consecutiveFails, threshold, latencyMs, errorKind };
    logApp('warn', '[PublicIP] P0-7 google reach gate fail (skip-allowlist)', data);
  } else if (previousConsecutiveFails > 0) {
    logApp('info', '[PublicIP] P0-7 google reach gate recovered', { previousConsecutiveFails, latencyMs });
  }
}

/** The verdict on a node whose exit may be any address. Traffic alone does not do: Google must be reached too. */
export async function judgeUnlistedExit(
  evidence: Evidence,
  previousIp: string | null,
  scope: VpnProbeScope,
  deadline: number,
): Promise<SoftValidationResult> {
  // The raw address is considered only when the service gave none. With no previous address,
  // whichever is found passes.
  const ip = evidence.probeIp ?? evidence.rawIp;
  if (ip !== null && ip !== previousIp) {
    logApp('info', '[PublicIP] soft validation pass via actual probe result (allowlist skipped)', evidence);
    return verified('service-probe-ok-skip-allowlist', evidence);
  }

  // Read once, so the checks below agree on whether time is left. Without traffic and with time
  // over, the deadline is the reason returned.
  const leftMs = deadline - Date.now();
  if (!carriedTraffic(evidence)) {
    const data = briefly(evidence);
    logApp('warn', '[PublicIP] soft validation unverified (skip-allowlist mode, no throughput delta)', data);
    if (leftMs > 0) return unverified('no-throughput-delta-skip-allowlist', evidence);
  }
  if (leftMs <= 0) return unverified('soft-validation-deadline', evidence);

  // Never waits past the deadline: with 1,200 ms left the request gets 1,200, not 5,000.
  const gate = await probeGoogleReachHttpOnce(scope, Math.min(REACH_GATE_TIMEOUT_MS, leftMs));
  // Comes before the counting, so a tunnel that has gone neither adds a failure nor resets the
  // count.
  if (!isVpnProbeScopeActive(scope)) return CANCELLED;
  countGate(gate, evidence);
  if (!gate.ok && consecutiveFails >= REACH_GATE_FAIL_THRESHOLD) {
    const { errorKind } = gate;
    announceYoutubeStillBroken('[PublicIP]', { source: 'public-ip-reach-gate', errorKind, consecutiveFails });
    return unverified(`google-reach-gate-fail:${errorKind}`, evidence);
  }
  // Reached by a passed gate and by a tolerated failure alike; `googleReachGateOk` tells them
  // apart in the log.
  logApp(
    'info',
    '[PublicIP] soft validation pass via throughput delta (allowlist skipped — reality/CF-anycast egress)',
    { ...evidence, googleReachGateOk: gate.ok },
  );
  return verified('throughput-delta-ok-skip-allowlist', evidence);
}
