import type { Clock, Timer } from '@/utils/common/clock';

/** One timer that knows when it is due, so that its owner can tell when the phone has slept through it. */
export function createAlarm(clock: Clock) {
  let pending: { due: number; timer: Timer } | null = null;
  let isDisposed = false;

  function clear(): void {
    if (pending) clock.clearTimer(pending.timer);
    pending = null;
  }

  return {
    clear,

    set(due: number, work: () => void): void {
      clear();
      if (isDisposed) return;
      const ring = () => {
        pending = null;
        work();
      };
      pending = { due, timer: clock.setTimer(ring, Math.max(0, due - clock.now())) };
    },

    /** Never, while it is not set. */
    due: (): number => pending?.due ?? Infinity,

    dispose(): void {
      isDisposed = true;
      clear();
    },
  };
}
