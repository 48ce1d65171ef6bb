import { setImmediate as promisesSettled } from 'node:timers/promises';

type Timer = ReturnType<typeof setTimeout>;

/** Jest's fake clock spends a real millisecond on every timer, and the drill fires hundreds of thousands. */
export function createClock(start: number) {
  let now = start;
  /** In the order in which they fire. */
  let due: { at: number; work: () => void }[] = [];

  function setTimer(work: () => void, delayMs = 0): Timer {
    const timer = { at: now + delayMs, work };
    const later = due.findIndex(({ at }) => at > timer.at);
    due.splice(later < 0 ? due.length : later, 0, timer);
    return timer as unknown as Timer;
  }

  return {
    now: () => now,
    setTimer,
    sleep: (ms: number) => new Promise<void>((resolve) => void setTimer(resolve, ms)),

    /** Lets time pass until the story has ended, and drops whatever is still to come. */
    async run<T>(story: Promise<T>): Promise<T> {
      let hasEnded = false;
      const end = () => (hasEnded = true);
      story.then(end, end);
      for (await promisesSettled(); !hasEnded; await promisesSettled()) {
        const next = due.shift();
        if (!next) throw new Error('everybody waits, and nothing is going to happen');
        now = next.at;
        next.work();
      }
      due = [];
      return story;
    },
  };
}

export type DrillClock = ReturnType<typeof createClock>;
