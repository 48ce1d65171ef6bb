import { sleepUnlessAborted } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { fetchPublicIPSnapshot, fetchRawIpSnapshot } from '@/utils/probes/public-ip';
import { isVpnProbeScopeActive, type VpnProbeScope } from '@/utils/probes/scope';
import { vedo, type ThroughputCounters } from '@/utils/tunnel/engine';

const SOFT_VALIDATION_INITIAL_WAIT_MS = 5_000;
const SOFT_SNAPSHOT_TIMEOUT_MS = 12_000;
/** Longer than the first wait, so that an answer which the screen got meanwhile does here too. */
const SOFT_SNAPSHOT_MAX_AGE_MS = 6_500;
const RAW_IP_TIMEOUT_MS = 5_000;
const THROUGHPUT_DELTA_MIN_BYTES = 1_024;
const THROUGHPUT_RESAMPLE_DELAYS_MS = [750, 1_500, 2_500];

/** What was seen of a tunnel during one check. */
export interface Evidence {
  probeIp: string | null;
  rawIp: string | null;
  throughputBytesGained: number;
  baselineThroughput: ThroughputCounters | null;
  finalThroughput: ThroughputCounters | null;
}

export const carriedTraffic = (evidence: Evidence) => evidence.throughputBytesGained >= THROUGHPUT_DELTA_MIN_BYTES;

function bytesGained(baseline: ThroughputCounters | null, now: ThroughputCounters | null): number {
  const growth = (total: 'uplinkTotal' | 'downlinkTotal') =>
    Math.max(0, (now?.[total] ?? 0) - (baseline?.[total] ?? 0));
  return growth('uplinkTotal') + growth('downlinkTotal');
}

/** Whether another sample is worth taking after the wait. */
async function waitForSoftValidationSample(delayMs: number, deadline: number, scope: VpnProbeScope): Promise<boolean> {
  const leftMs = deadline - Date.now();
  if (leftMs <= 0) return false;
  await sleepUnlessAborted(Math.min(delayMs, leftMs), scope.signal);
  return Date.now() < deadline && isVpnProbeScopeActive(scope);
}

/** Null when the tunnel went meanwhile. The deadline bounds the wait for traffic; requests have their own. */
export async function gatherEvidence(scope: VpnProbeScope, deadline: number): Promise<Evidence | null> {
  let baselineThroughput = vedo().getLatestThroughput();
  await sleepUnlessAborted(SOFT_VALIDATION_INITIAL_WAIT_MS, scope.signal);
  if (!isVpnProbeScopeActive(scope)) return null;

  const [probeIp, rawIp] = await Promise.all([
    fetchPublicIPSnapshot(true, SOFT_SNAPSHOT_TIMEOUT_MS, { maxAgeMs: SOFT_SNAPSHOT_MAX_AGE_MS }),
    fetchRawIpSnapshot(RAW_IP_TIMEOUT_MS, scope.signal),
  ]);
  if (!isVpnProbeScopeActive(scope)) return null;

  function sample(): Evidence {
    const finalThroughput = vedo().getLatestThroughput();
    // Counters that come late may tell of traffic from long before, as after a restart of the app.
    baselineThroughput ??= finalThroughput;
    const throughputBytesGained = bytesGained(baselineThroughput, finalThroughput);
    return { probeIp, rawIp, throughputBytesGained, baselineThroughput, finalThroughput };
  }

  // The engine reports its counters at intervals: the bytes of the requests above may still be to come.
  let evidence = sample();
  for (const [index, delayMs] of THROUGHPUT_RESAMPLE_DELAYS_MS.entries()) {
    if (carriedTraffic(evidence) || !(await waitForSoftValidationSample(delayMs, deadline, scope))) break;
    evidence = sample();
    logApp('info', '[PublicIP] soft validation throughput re-sample', {
      attempt: index + 1,
      throughputBytesGained: evidence.throughputBytesGained,
      deadlineRemainingMs: Math.max(0, deadline - Date.now()),
    });
  }
  return isVpnProbeScopeActive(scope) ? evidence : null;
}
