import { onAppStateChange } from '@/platform/app-state';
import type { Clock, Timer } from '@/utils/common/clock';

export type Stop = () => void;

/** A phone's timers reach no further than some days, and its clock may be set meanwhile. */
const LONGEST_WAIT_MS = 3_600_000;

export function every(ms: number, work: () => void, clock: Clock): Stop {
  let timer: Timer;
  const arm = () => {
    timer = clock.setTimer(() => {
      arm();
      work();
    }, ms);
  };
  arm();
  return () => clock.clearTimer(timer);
}

/** Runs the work once the time has come, also when the phone slept through it. */
export function at(time: number, work: () => void, clock: Clock): Stop {
  let timer: Timer | null = null;
  const cancel = () => {
    if (timer !== null) clock.clearTimer(timer);
    timer = null;
  };
  const tick = () => {
    cancel();
    const leftMs = time - clock.now();
    if (leftMs <= 0) work();
    else timer = clock.setTimer(tick, Math.min(leftMs, LONGEST_WAIT_MS));
  };
  tick();
  const stopListening = onAppStateChange((state) => state === 'active' && tick());
  return () => {
    cancel();
    stopListening();
  };
}

/** The place of one timer: a new one takes the place of the one that waits. */
export function createTimerSlot(clock: Clock) {
  let timer: Timer | null = null;
  function clear(): void {
    if (timer !== null) clock.clearTimer(timer);
    timer = null;
  }
  return {
    clear,
    isSet: (): boolean => timer !== null,
    set(delayMs: number, work: () => void): void {
      clear();
      timer = clock.setTimer(() => {
        timer = null;
        work();
      }, delayMs);
    },
  };
}

/** One stop for many. */
export const stopAll =
  (...stops: Stop[]): Stop =>
  () =>
    stops.forEach((stop) => stop());
