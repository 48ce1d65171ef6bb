import { GOOGLE_EGRESS_URLTEST_GROUP, MAIN_URLTEST_GROUP } from '@/settings/engine';
import type { UrltestResult } from './urltest-result';

/** Results that lie no further apart belong to one round of tests. */
const ROUND_MS = 30_000;
const SILENT_MS = 60_000;

/**
 * Tells when no leg with an egress of its own answers any longer while others do. With the
 * whole network down, or in the middle of a round of tests, nothing is said of the legs.
 */
export function createEgressPoolWatch(onDead: () => void) {
  /** By tag: when the leg last failed, or null while it answers. */
  const failedAt = new Map<string, number | null>();
  let silentSince = 0;
  let mainAnsweredAt = -Infinity;
  let isTold = false;

  function tellDead(): void {
    if (isTold) return;
    isTold = true;
    onDead();
  }

  return {
    tellDead,

    noteResult({ group, tag, isAvailable }: UrltestResult): void {
      if (isAvailable === null) return;
      const now = Date.now();
      if (group === MAIN_URLTEST_GROUP && isAvailable) mainAnsweredAt = now;
      if (group === GOOGLE_EGRESS_URLTEST_GROUP) {
        if (isAvailable || failedAt.size === 0) silentSince = now;
        failedAt.set(tag, isAvailable ? null : now);
      }
      if (failedAt.size === 0 || now - silentSince < SILENT_MS || now - mainAnsweredAt > ROUND_MS) return;
      const haveAllFailed = [...failedAt.values()].every((at) => at !== null && now - at <= ROUND_MS);
      if (haveAllFailed) tellDead();
    },

    forget(): void {
      failedAt.clear();
      mainAnsweredAt = -Infinity;
      isTold = false;
    },
  };
}
