import type { LatencyProbeNode, NodeLatencyEntry, NodeLatencyMap } from './types';

/** Smaller changes within a tier are not shown. */
const LATENCY_DISPLAY_MIN_DELTA_MS = 15;

function latencyTier(latency: number | null): number {
  if (latency === null) return -1;
  if (latency < 100) return 0;
  return latency < 300 ? 1 : 2;
}

function isWorthShowing(shown: NodeLatencyEntry | undefined, next: NodeLatencyEntry): boolean {
  if (!shown || shown.measuring !== next.measuring) return true;
  if (latencyTier(shown.latency) !== latencyTier(next.latency)) return true;
  if (shown.latency === null || next.latency === null) return false;
  return Math.abs(shown.latency - next.latency) >= LATENCY_DISPLAY_MIN_DELTA_MS;
}

/** No node ever leaves a map, so the candidate's entries are all there is to compare. */
function latencyDisplayShouldUpdate(shown: NodeLatencyMap, candidate: NodeLatencyMap): boolean {
  return Object.entries(candidate).some(([id, entry]) => isWorthShowing(shown[Number(id)], entry));
}

/** The new results as they would be shown: a node whose measurement failed keeps its last time. */
function toShow(raw: NodeLatencyMap, shown: NodeLatencyMap): NodeLatencyMap {
  const map: Record<number, NodeLatencyEntry> = { ...raw };
  for (const [id, { latency }] of Object.entries(shown)) {
    const next = raw[Number(id)];
    if (latency !== null && next?.latency === null && !next.measuring) map[Number(id)] = { latency, measuring: false };
  }
  return map;
}

/** The results twice: as measured, and as shown, where a list of nodes should not flicker. */
export function createReadings() {
  const listeners = new Set<() => void>();
  let raw: NodeLatencyMap = {};
  let shown: NodeLatencyMap = {};

  return {
    raw: () => raw,
    shown: () => shown,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    set(nodeId: number, entry: NodeLatencyEntry): void {
      const before = raw[nodeId];
      if (before?.latency === entry.latency && before.measuring === entry.measuring) return;
      raw = { ...raw, [nodeId]: entry };
      const next = toShow(raw, shown);
      if (!latencyDisplayShouldUpdate(shown, next)) return;
      shown = next;
      listeners.forEach((listener) => listener());
    },

    /** How many of the nodes were never measured, and how many have no result. */
    countMissing(nodes: readonly LatencyProbeNode[]): { firstTime: number; withoutLatency: number } {
      return {
        firstTime: nodes.filter(({ id }) => !raw[id]).length,
        withoutLatency: nodes.filter(({ id }) => raw[id]?.latency === null).length,
      };
    },
  };
}
