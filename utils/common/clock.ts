/** The time and timers that a service runs on. Tests bring their own. */
export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number;
  setTimer(work: () => void, delayMs: number): Timer;
  clearTimer(timer: Timer): void;
}

export type Timer = ReturnType<typeof setTimeout>;

export const systemClock: Clock = {
  now: () => Date.now(),
  setTimer: (work, delayMs) => setTimeout(work, delayMs),
  clearTimer: (timer) => clearTimeout(timer),
};

/** Whether so little time has passed since. A time that lies ahead comes from a clock that was wrong, and counts as long ago. */
export function isWithin(durationMs: number, since: number, now = Date.now()): boolean {
  return now >= since && now - since < durationMs;
}

export function sleep(delayMs: number, clock: Clock = systemClock): Promise<void> {
  return new Promise((resolve) => void clock.setTimer(resolve, delayMs));
}
