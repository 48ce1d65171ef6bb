/*
 * Keeps a run of slow latency samples for each outbound tag and marks the tag as dropped for a
 * time once the run is long enough. Samples write to one map; both readers first prune the entries
 * that no longer count, so reading changes that map too. The functions exported at the end share
 * one list on the system clock, while a list created separately has its own entries and clock.
 */
import { systemClock, type Clock } from '@/utils/common/clock';
import { stillCounts } from '@/utils/common/strikes';
import { logApp } from '@/utils/logger';

const LATENCY_THRESHOLD_MS = 5_000;
const SLOW_SAMPLE_THRESHOLD = 3;
const DROP_DURATION_MS = 60_000;

interface SlowProxyDropEntry {
  slowCount: number;
  /** 0 while the outbound is only counted. */
  dropUntil: number;
  /**
   * Set by the first slow sample of a run and kept by later ones; pruning hands it to stillCounts.
   */
  firstSlowAt: number;
  lastLatencyMs: number;
}

interface SlowProxyVerdict extends Pick<SlowProxyDropEntry, 'slowCount' | 'dropUntil'> {
  newlyDropped: boolean;
  dropDurationMs: number;
}

/** Counts slow handshakes by outbound; a few in a row drop it for a while. */
export function createSlowProxyDropList(clock: Clock = systemClock) {
  const entries = new Map<string, SlowProxyDropEntry>();

  function recordSlowProxySample(
    outboundTag: string,
    latencyMs: number,
    latencyThresholdMs = LATENCY_THRESHOLD_MS,
    slowSampleThreshold = SLOW_SAMPLE_THRESHOLD,
    dropDurationMs = DROP_DURATION_MS,
  ): SlowProxyVerdict {
    const tag = outboundTag.trim();
    const nothing = { newlyDropped: false, slowCount: 0, dropUntil: 0, dropDurationMs };
    // A blank tag or a latency that is zero, negative or not finite neither adds to a run nor
    // resets it.
    if (tag === '' || !Number.isFinite(latencyMs) || latencyMs <= 0) return nothing;
    const prior = entries.get(tag);
    // During a drop a sample only updates the last latency: a fast one does not end the drop
    // early, and a slow one does not extend it.
    if (prior && prior.dropUntil > clock.now()) {
      prior.lastLatencyMs = latencyMs;
      return { ...nothing, slowCount: prior.slowCount, dropUntil: prior.dropUntil };
    }

    const sample = { tag, latencyMs, latencyThresholdMs };
    // The limit itself is slow: by default 4,999 ms resets the run and 5,000 ms adds to it.
    if (latencyMs < latencyThresholdMs) {
      const data = { ...sample, priorSlowCount: prior?.slowCount };
      // Map.delete returns true only if there was an entry, so fast samples of an uncounted
      // outbound log nothing.
      if (entries.delete(tag))
        logApp('info', '[SlowProxyDropList] sample below threshold, reset partial counter', data);
      return nothing;
    }

    const slowCount = (prior?.slowCount ?? 0) + 1;
    const newlyDropped = slowCount >= slowSampleThreshold;
    // With the defaults, slow samples one and two store 0 here, and the third stores the current
    // time plus 60,000 ms.
    const dropUntil = newlyDropped ? clock.now() + dropDurationMs : 0;
    entries.set(tag, {
      slowCount,
      dropUntil,
      firstSlowAt: prior?.firstSlowAt ?? clock.now(),
      lastLatencyMs: latencyMs,
    });
    if (newlyDropped) {
      const data = { ...sample, slowCount, dropDurationMs, dropUntil };
      logApp('warn', '[SlowProxyDropList] outbound dropped for slow proxy', data);
    } else {
      const data = { ...sample, slowCount, slowSampleThreshold };
      logApp('info', '[SlowProxyDropList] slow sample recorded (below threshold)', data);
    }
    return { ...nothing, newlyDropped, slowCount, dropUntil };
  }

  function pruned(): [string, SlowProxyDropEntry][] {
    // A Map allows deleting the current entry during iteration without skipping the others.
    for (const [tag, { slowCount: count, dropUntil: outUntil, firstSlowAt: firstAt }] of entries) {
      if (!stillCounts({ count, outUntil, firstAt }, clock.now(), DROP_DURATION_MS)) entries.delete(tag);
    }
    return [...entries];
  }

  return {
    recordSlowProxySample,

    // Outbounds still being counted survive pruning with a dropUntil of 0, so they are filtered
    // out here.
    getDroppedSlowProxiesSync: (): Set<string> =>
      new Set(pruned().flatMap(([tag, { dropUntil }]) => (dropUntil > 0 ? [tag] : []))),

    // Entries are copied, so a caller cannot alter the counters through the snapshot.
    getSlowProxyDropListSnapshot: (): Record<string, SlowProxyDropEntry> =>
      Object.fromEntries(pruned().map(([tag, entry]) => [tag, { ...entry }])),

    // Clears partial counts as well as running drops, so each outbound starts again from zero.
    resetSlowProxyDropListOnNetworkChange(): void {
      if (entries.size > 0)
        logApp('info', '[SlowProxyDropList] reset on network change', { droppedEntries: entries.size });
      entries.clear();
    },
  };
}

export const {
  recordSlowProxySample,
  getDroppedSlowProxiesSync,
  getSlowProxyDropListSnapshot,
  resetSlowProxyDropListOnNetworkChange,
} = createSlowProxyDropList();
