/*
 * Keeps the time of the last probe per nameplate and a list of recent attempts across all of them.
 * `pick` changes nothing itself; only `note` moves an edge back in the queue, so an edge whose
 * probe was not noted stays due.
 */
import { fireMarker } from '@/utils/fire-marker';
import type { ProbedNode } from '@/utils/probes/records';
import {
  evaluateV1PoolExhausted,
  nameplateOf,
  pickFreshestSignedUrlByNameplate,
  type SignedUrlEntry,
  type SignedUrlPool,
  type V1PoolAttempt,
} from '@/utils/probes/signed-urls';

const ATTEMPTS_KEPT = 50;
const EXHAUSTION_WINDOW_MS = 30_000;

/** Remembers how the CDN's edges served signed URLs: which one is due, and whether all of them fail. */
export function createEdgeHistory() {
  const lastProbedAtMs = new Map<string, number>();
  let attempts: V1PoolAttempt[] = [];

  return {
    pick: (pool: SignedUrlPool | null) => pickFreshestSignedUrlByNameplate(pool, lastProbedAtMs),

    note(entry: SignedUrlEntry, success: boolean, { nodeId, protocol }: ProbedNode): void {
      const attempt = { nameplate: nameplateOf(entry), success, tsMs: Date.now() };
      // Set after a failure too, or a dead edge would be picked again and again and the others
      // never tried.
      lastProbedAtMs.set(attempt.nameplate, attempt.tsMs);
      // The new attempt joins before the verdict, so the failure that completes the set fires the
      // marker itself. Beyond 50, the oldest drop out.
      attempts = [...attempts, attempt].slice(-ATTEMPTS_KEPT);
      const verdict = evaluateV1PoolExhausted(attempts, attempt.tsMs, { windowMs: EXHAUSTION_WINDOW_MS });
      if (!verdict.shouldFire) return;
      fireMarker('sprint37-v1-pool-exhausted', {
        window_ms: EXHAUSTION_WINDOW_MS,
        total_attempts_in_window: verdict.totalCount,
        distinct_nameplates_in_window: verdict.nameplateCount,
        nameplate_failed_set: verdict.failedNameplates,
        row_kind: 'dead-leg',
        is_placeholder: false,
        nodeId,
        protocol,
      });
    },
  };
}
