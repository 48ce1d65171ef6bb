import { systemClock, type Clock, type Timer } from '@/utils/common/clock';

const WALL_TIMEOUT_POLL_MS = 500;

/**
 * Settles like the work, or rejects once the time has passed on the wall clock. The clock
 * is polled, so that time spent in the background, where timers stand still, counts too.
 * The work itself goes on.
 */
export function wallTimeout<T>(
  work: Promise<T>,
  ms: number,
  label = 'wallTimeout',
  clock: Clock = systemClock,
): Promise<T> {
  const deadline = clock.now() + ms;
  return new Promise((resolve, reject) => {
    let timer: Timer;
    const poll = () => {
      timer = clock.setTimer(() => {
        if (clock.now() < deadline) poll();
        else reject(new Error(`${label} timed out after ${ms}ms (wall-clock)`));
      }, WALL_TIMEOUT_POLL_MS);
    };
    poll();
    work.then(resolve, reject).finally(() => clock.clearTimer(timer));
  });
}
