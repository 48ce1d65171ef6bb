import type { TimerWindowModule } from '../native-types';
import type { EngineHost, Timer } from './host';

const MODULE_NAME = 'TavmoTimerWindow';
const IN_FOREGROUND = -1;

/** Keeps no process alive: it counts the windows and wakes the app's background work on time. */
export function createTimerWindows({ clock, isForeground, startHeadlessTask }: EngineHost) {
  const open = new Map<number, string>();
  let lastId = 0;
  let lastWake = 0;
  let wake: Timer | null = null;

  function cancelWake(): void {
    if (wake !== null) clock.clearTimer(wake);
    wake = null;
  }

  function tick(reason: string, fireAtMs = 0): void {
    startHeadlessTask(MODULE_NAME, { reason, seq: ++lastWake, fireAtMs });
  }

  const operations = {
    openTimerWindow: async (reason) => {
      if (isForeground()) return IN_FOREGROUND;
      open.set(++lastId, reason);
      return lastId;
    },
    closeTimerWindow: async (id) => void open.delete(id),
    closeAllTimerWindows: async () => open.clear(),
    ackTimerWindowTick: async () => undefined,
    scheduleRenewWake: async (fireAtMs) => {
      cancelWake();
      wake = clock.setTimer(() => tick('renew_wake', fireAtMs), Math.max(0, fireAtMs - clock.now()));
    },
    cancelRenewWake: async () => cancelWake(),
    ackHeadlessTick: async () => undefined,
  } satisfies TimerWindowModule;

  return { operations, tick, reasons: () => [...open.values()] };
}
