/*
 * Plays the native timer windows on the host's clock. Windows, wakes and single ticks all run the
 * headless task through `runTask`, with one rising `seq` between them, while open windows and the
 * one pending wake are kept apart.
 */
import type { TimerWindowModule } from '../native-types';
import type { EngineHost, Timer } from './host';

const MODULE_NAME = 'TavmoTimerWindow';
const IN_FOREGROUND = -1;
/** A wake gives the app a moment; work that takes longer must open a window. */
const WAKE_HOLD_MS = 10_000;

/** Runs the app's background task: while a window is open and held, and for a moment at a wake. */
export function createTimerWindows({ clock, isForeground, startHeadlessTask }: EngineHost) {
  const open = new Map<number, { reason: string; endTask(): void }>();
  let lastId = 0;
  let lastSeq = 0;
  let wake: { fireAtMs: number; timer: Timer } | null = null;

  // The task ends when the hold is over or when the returned function is called. After the hold a
  // window stays in `open` until it is closed.
  function runTask(reason: string, fireAtMs: number, holdMs: number): () => void {
    const end = startHeadlessTask(MODULE_NAME, { reason, seq: ++lastSeq, fireAtMs });
    const timer = clock.setTimer(end, holdMs);
    return () => {
      clock.clearTimer(timer);
      end();
    };
  }

  function close(id: number): void {
    // An unknown or closed id does nothing.
    open.get(id)?.endTask();
    open.delete(id);
  }

  function cancelWake(): void {
    if (wake) clock.clearTimer(wake.timer);
    wake = null;
  }

  const tick = (reason: string, fireAtMs = 0): void => void runTask(reason, fireAtMs, WAKE_HOLD_MS);

  const operations = {
    openTimerWindow: async (reason, holdMs) => {
      if (isForeground()) return IN_FOREGROUND;
      // Ids start at 1, so none equals `IN_FOREGROUND`.
      open.set(++lastId, { reason, endTask: runTask(reason, 0, holdMs) });
      return lastId;
    },
    closeTimerWindow: async (id) => close(id),
    closeAllTimerWindows: async () => [...open.keys()].forEach(close),
    ackTimerWindowTick: async () => undefined,
    scheduleRenewWake: async (fireAtMs) => {
      // Only one wake can be pending; a new one replaces it.
      cancelWake();
      const fire = () => {
        wake = null;
        tick('renew_wake', fireAtMs);
      };
      // A time already past gives a delay of 0, not a negative one.
      wake = { fireAtMs, timer: clock.setTimer(fire, Math.max(0, fireAtMs - clock.now())) };
    },
    cancelRenewWake: async () => cancelWake(),
    ackHeadlessTick: async () => undefined,
  } satisfies TimerWindowModule;

  return {
    operations,
    tick,
    reasons: () => [...open.values()].map(({ reason }) => reason),
    wakeAt: () => wake?.fireAtMs ?? null,
  };
}
