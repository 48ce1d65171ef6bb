import { asFiniteNumber, asRecord, asText, errorMessage, type JsonRecord } from '@/utils/common/check';
import { callQuietly, openWindow, type TimerWindowHandle, type TimerWindowHost } from './window';

type RenewWakeHandler = (fireAtMs: number) => unknown;

/** The host as a phone offers it: an installed build may lack the native module. */
type TimerWindowDevice = Omit<TimerWindowHost, 'native'> & { native(): TimerWindowHost['native'] | null };

const closedHandle: TimerWindowHandle = { close: () => undefined };

export function createTimerWindowController(device: TimerWindowDevice) {
  const windows = new Set<TimerWindowHandle>();
  let renewWake: { owner: unknown; handler: RenewWakeHandler } | null = null;

  /** A context function gives extra fields for the window's log lines. */
  function openTimerWindow(reason: string, holdMs: number, context?: () => JsonRecord): TimerWindowHandle {
    const native = device.native();
    if (!native) return closedHandle;
    const onClose = () => windows.delete(handle);
    const handle = openWindow({ ...device, native }, { reason, holdMs, context, onClose });
    windows.add(handle);
    return handle;
  }

  async function wakeOwner(fireAtMs: number, seq: number): Promise<void> {
    if (!renewWake) {
      device.log('[RENEWWAKE] no_owner', { fireAtMs, seq });
      return;
    }
    try {
      await renewWake.handler(fireAtMs);
    } catch (error) {
      device.log('[RENEWWAKE] handler_failed', { fireAtMs, err: errorMessage(error) });
    }
  }

  async function armWake(fireAtMs: number): Promise<void> {
    try {
      await device.native()?.scheduleRenewWake?.(fireAtMs);
    } catch (error) {
      device.log('[RENEWWAKE] schedule_failed', { fireAtMs, err: errorMessage(error) });
    }
  }

  return {
    openTimerWindow,
    liveCount: (): number => windows.size,

    async withTimerWindow<T>(
      reason: string,
      holdMs: number,
      job: () => Promise<T>,
      context?: () => JsonRecord,
    ): Promise<T> {
      const handle = openTimerWindow(reason, holdMs, context);
      try {
        return await job();
      } finally {
        handle.close();
      }
    },

    closeAllTimerWindows(reason: string): void {
      const native = device.native();
      if (!native) return;
      for (const handle of [...windows]) handle.close(reason);
      void callQuietly(() => native.closeAllTimerWindows?.(reason));
    },

    /** Has the phone wake the app at that time, whatever state it is in by then. */
    scheduleRenewWake(fireAtMs: number): void {
      if (Number.isFinite(fireAtMs)) void armWake(fireAtMs);
    },

    cancelRenewWake(reason: string): void {
      void callQuietly(() => device.native()?.cancelRenewWake?.(reason));
    },

    /** True when another owner was displaced. */
    claimRenewWake(owner: unknown, handler: RenewWakeHandler): boolean {
      const displaced = renewWake !== null && renewWake.owner !== owner;
      renewWake = { owner, handler };
      return displaced;
    },

    ownsRenewWake: (owner: unknown): boolean => renewWake?.owner === owner,

    releaseRenewWake(owner: unknown): boolean {
      if (renewWake?.owner !== owner) return false;
      renewWake = null;
      return true;
    },

    /** Work that the phone started without a screen; a wake that fell due carries its time. */
    onHeadlessTaskStart(taskData: unknown): void {
      const native = device.native();
      if (!native) return;
      const data = asRecord(taskData) ?? {};
      const reason = asText(data.reason) ?? 'unknown';
      const seq = asFiniteNumber(data.seq) ?? -1;
      const fireAtMs = asFiniteNumber(data.fireAtMs) ?? 0;
      const startedAt = device.now();
      device.schedule(() => {
        const delayMs = device.now() - startedAt;
        void callQuietly(() => native.ackHeadlessTick?.(seq, delayMs));
        device.log(`[TIMERWIN] headless_tick reason=${reason} delayMs=${delayMs}`, { seq });
      });
      if (fireAtMs > 0) void wakeOwner(fireAtMs, seq);
    },
  };
}
