/*
 * Measures lists of nodes with a few workers, one pass at a time, and reports the passes as
 * markers. A call goes through `run`, which drops it, queues it or measures it, and the results
 * land in the readings, which keep a raw and a shown map. After a pass its failures may be
 * scheduled for a retry, and then the queued pass starts. This relies on `run` reaching the
 * assignment of `running` without an `await` after checking it; otherwise two passes could
 * overlap.
 */
import { systemClock, type Clock, type Timer } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { describeFailures, type LatencyOutcome } from './failure-report';
import { measureNode } from './measure';
import { createReadings } from './readings';
import type { LatencyProbeNode, LatencySource, NodeLatencyMap } from './types';

const LATENCY_WORKER_COUNT = 5;
/**
 * Holds for unforced calls with the same ids: 59,999 ms after the last counted pass is too soon,
 * 60,000 ms is not.
 */
const LATENCY_REMEASURE_INTERVAL_MS = 60_000;
const LATENCY_RETRY_LIMIT = 2;
const LATENCY_RETRY_DELAY_MS = 8_000;
const CYCLE_MARKER = 'sprint32-nodelist-render-cycle';

export interface MeasureOptions {
  /** Measures even what was measured a moment ago. */
  force?: boolean;
  source?: LatencySource;
}

interface Pass {
  nodes: readonly LatencyProbeNode[];
  force: boolean;
  source: LatencySource | undefined;
  /**
   * A retry neither resets the retry counter nor counts as a measurement of its list.
   */
  isRetry: boolean;
}

export interface LatencyMeter {
  /** Keeps the meter working until the returned function is called. */
  start(): () => void;
  subscribe(listener: () => void): () => void;
  /** As shown: small changes are left out, and a failure leaves the last time in place. */
  getShown(): NodeLatencyMap;
  /** As measured. */
  getRawLatencySnapshot(): NodeLatencyMap;
  /** Without the tunnel, nodes that failed are tried again. */
  setVpnConnected(isConnected: boolean): void;
  /** Resolves when the pass is done; at once when another one runs, which this one then follows. */
  measureAll(nodes: readonly LatencyProbeNode[], options?: MeasureOptions): Promise<void>;
  /** Whether the pass under way ended in time; false when there is none. */
  waitForMeasurePass(timeoutMs: number): Promise<boolean>;
}

/** A meter as a screen uses it. */
export interface NodeLatencies extends Pick<
  LatencyMeter,
  'measureAll' | 'getRawLatencySnapshot' | 'waitForMeasurePass'
> {
  /** As shown: small changes are left out. */
  latencyMap: NodeLatencyMap;
}

/** Measures how far the nodes are, one list at a time. */
export function createLatencyMeter(clock: Clock = systemClock): LatencyMeter {
  const readings = createReadings();
  // True from the outset, so a meter works even before `start` is called.
  let isStarted = true;
  let isVpnConnected = false;
  let running: Promise<LatencyOutcome[]> | null = null;
  // Room for one pass: a later call replaces an earlier one that is still waiting.
  let queued: Pass | null = null;
  let lastCounted: { signature: string; at: number } | null = null;
  let passSeq = 0;
  let retries = 0;
  let retryTimer: Timer | null = null;

  async function measureNodes(nodes: readonly LatencyProbeNode[]): Promise<LatencyOutcome[]> {
    const outcomes: LatencyOutcome[] = [];
    // The workers empty this copy, while the caller's list stays whole for the counts after the
    // pass.
    const waiting = [...nodes];
    const work = async () => {
      // Taking a node is synchronous, so no two workers get the same one. With six nodes, the
      // first worker to finish takes the sixth.
      for (let node = waiting.shift(); node; node = waiting.shift()) {
        // Only a node without any entry is marked as being measured; others keep their last result
        // until the new one is there.
        if (!readings.raw()[node.id]) readings.set(node.id, { latency: null, measuring: true });
        const measurement = await measureNode(node, clock);
        readings.set(node.id, { latency: measurement.latency, measuring: false });
        outcomes.push({ node, ...measurement });
      }
    };
    await Promise.all(Array.from({ length: Math.min(LATENCY_WORKER_COUNT, nodes.length) }, work));
    return outcomes;
  }

  function cancelRetry(): void {
    if (retryTimer !== null) clock.clearTimer(retryTimer);
    retryTimer = null;
  }

  function retryLater(nodes: readonly LatencyProbeNode[], source: LatencySource | undefined): void {
    if (nodes.length === 0) retries = 0;
    // With a limit of 2, a node that keeps failing is measured three times in all and then left
    // until the next call.
    if (nodes.length === 0 || retries >= LATENCY_RETRY_LIMIT || isVpnConnected || !isStarted) return;
    retries += 1;
    retryTimer = clock.setTimer(() => {
      retryTimer = null;
      // The tunnel may have come up during the delay, so the flag is read again. `force` is needed
      // because a list that failed entirely has the same signature as its retry and would be
      // throttled.
      if (!isVpnConnected) void run({ nodes, force: true, source, isRetry: true });
    }, LATENCY_RETRY_DELAY_MS);
  }

  /** Whether there is no use in measuring this list now. */
  function isSkipped({ nodes, force, source }: Pass, signature: string): boolean {
    const nodeCount = nodes.length;
    // -1 stands for a list that was not the last one counted. A clock that was set back also gives
    // a negative value, and neither throttles.
    const sinceLastMs = lastCounted?.signature === signature ? clock.now() - lastCounted.at : -1;
    if (!force && sinceLastMs >= 0 && sinceLastMs < LATENCY_REMEASURE_INTERVAL_MS) {
      const intervalMs = LATENCY_REMEASURE_INTERVAL_MS;
      fireMarker(CYCLE_MARKER, { phase: 'measure-throttled', sinceLastMs, intervalMs, nodeCount });
      return true;
    }
    // This applies to forced calls too. One node with an address is enough to have the whole list
    // measured.
    const isWithoutAddresses = source === 'cache' && nodes.every(({ ip }) => ip === '');
    if (isWithoutAddresses) fireMarker(CYCLE_MARKER, { phase: 'measure-skipped-cache-all-empty', nodeCount });
    return isWithoutAddresses;
  }

  async function measurePass({ nodes, force, source, isRetry }: Pass, signature: string): Promise<void> {
    const nodeCount = nodes.length;
    passSeq += 1;
    const before = readings.countMissing(nodes);
    fireMarker(CYCLE_MARKER, {
      phase: 'measure-start',
      nodeCount,
      force,
      passSeq,
      firstTimeNodes: before.firstTime,
      nullLatencyNodes: before.withoutLatency,
    });

    running = measureNodes(nodes);
    const outcomes = await running;
    running = null;
    // The minute runs from the end of the pass. Stored lists do not count, so a fresh list may
    // follow one at once, and a retry of node 1 does not replace the signature of the list 1, 3.
    if (source !== 'cache' && !isRetry) lastCounted = { signature, at: clock.now() };

    const failed = outcomes.flatMap(({ node, latency }) => (latency === null ? [node] : []));
    const after = readings.countMissing(nodes);
    logApp('info', '節點延遲測量完成');
    fireMarker(CYCLE_MARKER, { phase: 'measure-complete', nodeCount, failedCount: failed.length });
    fireMarker('sprint53-node-latency-failmode', {
      isVpnConnected,
      nodeCount,
      force,
      isRetry,
      ipListSource: source ?? 'unknown',
      passSeq,
      ...describeFailures(outcomes),
      firstTimeNodes_after_pass: after.firstTime,
      nullLatencyNodes_after_pass: after.withoutLatency,
    });
    retryLater(failed, source);
  }

  async function run(pass: Pass): Promise<void> {
    if (pass.nodes.length === 0 || !isStarted) return;
    if (running) {
      // Clearing the flag lets the queued pass begin with a full set of retries.
      queued = { ...pass, isRetry: false };
      return;
    }
    const ids = pass.nodes.map(({ id }) => id);
    // The numeric sort makes 2, 1 and 1, 2 the same list. It works on the array from `map`, so the
    // caller's order is untouched.
    const signature = ids.sort((a, b) => a - b).join();
    if (isSkipped(pass, signature)) return;
    if (!pass.isRetry) {
      // This comes after the skip check, so a throttled call leaves a waiting retry in place.
      cancelRetry();
      retries = 0;
    }
    await measurePass(pass, signature);
    const next = queued;
    queued = null;
    // The retry of the finished pass is already scheduled here, and the queued pass cancels it
    // unless it is itself skipped. Nobody waits for it: the first caller's promise covers only its
    // own pass.
    if (next) void run(next);
  }

  return {
    start() {
      isStarted = true;
      return () => {
        // A pass under way still measures its remaining nodes, but no retry or queued pass follows
        // it.
        isStarted = false;
        cancelRetry();
      };
    },
    subscribe: readings.subscribe,
    getShown: readings.shown,
    getRawLatencySnapshot: readings.raw,
    setVpnConnected(isConnected) {
      isVpnConnected = isConnected;
    },
    measureAll: (nodes, { force = false, source } = {}) => run({ nodes, force, source, isRetry: false }),
    async waitForMeasurePass(timeoutMs) {
      // This follows the measurements running now, not a pass that is queued behind them.
      const isDone = running?.then(() => true);
      return isDone ? within(isDone, timeoutMs, false, clock) : false;
    },
  };
}
