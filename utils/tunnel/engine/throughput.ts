import type { ThroughputCounters } from './types';

/** What went through the tunnel and past it between two readings; null where the engine does not tell. */
export interface ThroughputSplitGain {
  proxyBytesGained: number | null;
  directBytesGained: number | null;
  /** Whether the engine began to count anew between the readings. */
  splitWindowPartial: boolean | null;
}

function splitOf(counters: ThroughputCounters | null) {
  const { proxyBytesTotal, directBytesTotal, splitEpoch } = counters ?? {};
  if (proxyBytesTotal === undefined || directBytesTotal === undefined) return null;
  return { proxyBytesTotal, directBytesTotal, splitEpoch };
}

export function computeThroughputSplitGained(
  baseline: ThroughputCounters | null,
  current: ThroughputCounters | null,
): ThroughputSplitGain {
  const [before, now] = [splitOf(baseline), splitOf(current)];
  if (!now || (baseline && !before)) {
    return { proxyBytesGained: null, directBytesGained: null, splitWindowPartial: null };
  }
  const isSameCount = before?.splitEpoch === now.splitEpoch;
  const since = before && isSameCount ? before : { proxyBytesTotal: 0, directBytesTotal: 0 };
  return {
    proxyBytesGained: Math.max(0, now.proxyBytesTotal - since.proxyBytesTotal),
    directBytesGained: Math.max(0, now.directBytesTotal - since.directBytesTotal),
    splitWindowPartial: before !== null && !isSameCount,
  };
}
