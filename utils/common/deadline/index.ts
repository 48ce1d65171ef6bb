import { systemClock, type Clock } from '@/utils/common/clock';

export { sleepUnlessAborted, unlessAborted } from './unless-aborted';
export { wallTimeout } from './wall-timeout';

export interface Deadline {
  /** Aborts at the deadline, when the caller's own signal aborts, or on `cancel`. */
  readonly signal: AbortSignal;
  /** Whether the time ran out, as opposed to an abort by the caller. */
  readonly timedOut: boolean;
  cancel(): void;
  /** Releases the timer and the caller's signal. Always call it when the work has settled. */
  end(): void;
}

/** Bounds one request by a time and, when given, by the caller's signal. */
export function startDeadline(timeoutMs: number, caller?: AbortSignal, clock: Clock = systemClock): Deadline {
  const controller = new AbortController();
  let timedOut = false;
  const abort = () => controller.abort();
  const release = () => caller?.removeEventListener('abort', abort);
  const timer = clock.setTimer(() => {
    timedOut = true;
    abort();
    release();
  }, timeoutMs);
  if (caller?.aborted) abort();
  caller?.addEventListener('abort', abort);
  return {
    signal: controller.signal,
    get timedOut() {
      return timedOut;
    },
    cancel: abort,
    end() {
      clock.clearTimer(timer);
      release();
    },
  };
}

/** A fallback for `within` that no work can answer itself. */
export const LATE = Symbol('late');

/** Settles like the work, or resolves to the fallback once the time is up; the work goes on. */
export function within<T, F>(work: Promise<T>, timeoutMs: number, fallback: F, clock: Clock = systemClock): Promise<T | F> {
  return new Promise((resolve, reject) => {
    const timer = clock.setTimer(() => resolve(fallback), timeoutMs);
    work.then(resolve, reject).finally(() => clock.clearTimer(timer));
  });
}
