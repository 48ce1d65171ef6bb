/*
 * Keeps the newest traffic totals of the engine and passes each report on to a single callback.
 * Reports come in through `receive`, which stores the totals before calling out, so a callback
 * that asks for the latest throughput sees the same figures. `statusClientConnect` attaches the
 * listeners before it asks the native part to begin, and `forget` clears the totals but leaves the
 * callback in place.
 */
import { boxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import type { EngineStatusEvent, ThroughputCounters } from '@/utils/tunnel/engine';
import { quietly } from '../quietly';

const SPLIT_FIELDS = ['proxyBytesTotal', 'directBytesTotal', 'splitEpoch'] as const;

type StatusCallback = (event: EngineStatusEvent) => void;

/** The counters of the running engine, which it tells about once a second. */
export function createStatusStream(attachListeners: () => void) {
  let callback: StatusCallback | null = null;
  let latest: ThroughputCounters | null = null;

  return {
    receive(payload: unknown): void {
      const status = asRecord(payload);
      if (!status) return;
      const totals = {
        uplinkTotal: asFiniteNumber(status.uplinkTotal) ?? 0,
        downlinkTotal: asFiniteNumber(status.downlinkTotal) ?? 0,
      };
      // This is the same object as `totals`, so the split fields added below reach the callback
      // too. A field without a finite number stays absent, whereas the two totals fall back to 0.
      latest = totals;
      for (const field of SPLIT_FIELDS) {
        const value = asFiniteNumber(status[field]);
        if (value !== null) latest[field] = value;
      }
      if (callback) quietly(callback, { ...status, ...totals });
    },

    async statusClientConnect(): Promise<void> {
      attachListeners();
      try {
        const box = boxModule();
        if (!box?.statusEventInit) throw new Error('native statusEventInit unavailable');
        await box.statusEventInit();
      } catch (error) {
        logApp('error', '原生调用失败: statusClientConnect', { error: errorMessage(error) });
        throw error;
      }
    },

    setStatusCallback(next: StatusCallback | null): void {
      callback = next;
    },
    getLatestThroughput: (): ThroughputCounters | null => latest,
    forget(): void {
      latest = null;
    },
  };
}
