/*
 * Checks that wallTimeout settles with its work, counts time by the clock rather than by timers,
 * and clears its poll timer either way.
 */
import { wallTimeout } from '.';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

const outcome = (work: Promise<unknown>) => work.catch((error: Error) => error.message);

test('the work settles it, and leaves no timer behind', async () => {
  expect(await wallTimeout(Promise.resolve('done'), 8_000)).toBe('done');
  expect(await outcome(wallTimeout(Promise.reject(new Error('failed')), 8_000))).toBe('failed');
  expect(jest.getTimerCount()).toBe(0);
});

test('time spent with frozen timers counts', async () => {
  const settled = jest.fn();
  void outcome(wallTimeout(new Promise(() => undefined), 15_000, 'call')).then(settled);
  await jest.advanceTimersByTimeAsync(1_000);
  // The clock jumps without running a timer, as when timers are frozen. The next poll, at 1,500 ms
  // of timer time, then finds the 15 s deadline passed.
  jest.setSystemTime(Date.now() + 60_000);
  expect(settled).not.toHaveBeenCalled();
  await jest.advanceTimersByTimeAsync(500);
  expect(settled).toHaveBeenCalledWith('call timed out after 15000ms (wall-clock)');
  expect(jest.getTimerCount()).toBe(0);
});
