import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Clock, Timer } from '@/utils/common/clock';

interface Planned {
  at: number;
  work: () => void;
}

/**
 * The time of the phone and of all around it. It jumps from one timer to the next and stands still
 * while anything runs: a busy machine slows a test down, but lets none of the app's deadlines pass.
 */
export function createTimeline() {
  const planned = new Map<Timer, Planned>();
  let now = Date.now();

  function takeNext(end: number): Planned | null {
    let first: [Timer, Planned] | null = null;
    for (const entry of planned) if (entry[1].at <= end && (!first || entry[1].at < first[1].at)) first = entry;
    if (first) planned.delete(first[0]);
    return first?.[1] ?? null;
  }

  const clock: Clock = {
    now: () => now,
    setTimer(work, delayMs) {
      const timer = {} as Timer;
      planned.set(timer, { at: now + Math.ceil(delayMs), work });
      return timer;
    },
    clearTimer: (timer) => void planned.delete(timer),
  };

  /** Lets time pass until the condition holds, at most for so long. Resolves to whether it holds. */
  async function run(limitMs: number, isDone: () => boolean): Promise<boolean> {
    const end = now + limitMs;
    for (;;) {
      await nextTurn();
      if (isDone()) return true;
      const next = takeNext(end);
      now = next?.at ?? end;
      if (!next) return false;
      next.work();
    }
  }

  return { clock, run };
}
