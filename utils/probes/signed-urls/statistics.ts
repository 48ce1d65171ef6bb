/*
 * Collects the outcome and duration of each attempt and sends them as one summary marker on
 * request. Reporting empties the list, so no attempt is reported twice.
 */
import { fireMarker } from '@/utils/fire-marker';
import { POOL_ENDPOINT, type FailureReason } from './attempt';

/** How the pool's endpoint has answered since the last report. */
export function createEndpointStatistics() {
  let attempts: { reason: FailureReason | null; durationMs: number }[] = [];

  // Reads the list as it is at the call, so the counts must be taken before the list is replaced.
  const count = (...reasons: (FailureReason | null)[]) =>
    attempts.filter(({ reason }) => reasons.includes(reason)).length;

  return {
    /** `reason` is null for a success. */
    note(reason: FailureReason | null, durationMs: number): void {
      attempts.push({ reason, durationMs });
    },

    report(): void {
      const total = attempts.length;
      // Without attempts the rates would divide by zero.
      if (total === 0) return;
      // Sorted ascending because the p99 is picked by position: of 200 attempts it is index 198,
      // the second slowest.
      const durations = attempts.map(({ durationMs }) => durationMs).sort((a, b) => a - b);
      fireMarker('sprint32-v1-pool-endpoint-latency-fail-rate', {
        total_gets: total,
        success_count: count(null),
        timeout_count: count('timeout'),
        status_5xx_count: count('5xx'),
        status_4xx_count: count('401', '4xx'),
        other_count: count('network', 'parse'),
        fail_rate_pct: Math.round(((total - count(null)) / total) * 100),
        avg_latency_ms: Math.round(durations.reduce((sum, ms) => sum + ms, 0) / total),
        p99_latency_ms: durations[Math.floor(total * 0.99)],
        endpoint: POOL_ENDPOINT,
      });
      attempts = [];
    },
  };
}
