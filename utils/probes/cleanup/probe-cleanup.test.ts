/*
 * Checks the probe clean-up helpers through the folder's index. Most cases pass their times in as
 * plain numbers, whereas the watch for the public address runs on Jest's fake clock, which starts
 * at 1,000,000. The watch cases share two variables and a mock, all reset before each case.
 */
import {
  createA3SkipStreak,
  createEarlyDeniedWindow,
  createPublicIpRefetchWatch,
  createScopeWorkerGate,
  decideForegroundReprobe,
} from '.';

test('only the first denial within 10 s of the newest start counts', () => {
  const window = createEarlyDeniedWindow();
  const older = window.begin(1_000);
  // The window opened at 1,000, so 999 lies 1 ms before it and 11,001 lies 10,001 ms after its
  // start: neither is kept.
  window.noteDenied(999);
  window.noteDenied(11_001);
  expect(window.verdict(older)).toEqual({ denied: false, firstDeniedMs: -1 });
  // Exactly 10,000 ms after the start still counts. The denial at 2,000 is closer to the start but
  // noted later, and the first one noted stays.
  window.noteDenied(11_000);
  window.noteDenied(2_000);
  expect(window.verdict(older)).toEqual({ denied: true, firstDeniedMs: 10_000 });
  const newer = window.begin(20_000);
  window.noteDenied(20_000);
  expect(window.verdict(older).denied).toBe(false);
  expect(window.verdict(newer)).toEqual({ denied: true, firstDeniedMs: 0 });
});

test('a denied node skips three times, then runs once; another node or a good answer starts over', () => {
  const streak = createA3SkipStreak();
  const decide = (denied: boolean, nodeId: number) => {
    const { action, streak: count } = streak.decide(denied, nodeId);
    return `${action} ${count}`;
  };
  // The fourth denial finds the limit of 3 used up, forces a run and sets the count back to 0, so
  // the fifth is skip 1 again.
  expect([1, 1, 1, 1, 1, 2].map((node) => decide(true, node))).toEqual([
    'skip 1',
    'skip 2',
    'skip 3',
    'forced 3',
    'skip 1',
    'skip 1',
  ]);
  expect([decide(false, 2), decide(true, 2)]).toEqual(['run 0', 'skip 1']);
});

test.each([
  [59_999, false, 'throttled'],
  [60_000, false, 'run'],
  [0, true, 'recover'],
])('%i ms after the last probe, aborted %s: %s', (nowMs, recoverAborted, decision) => {
  expect(decideForegroundReprobe({ nowMs, lastProbeAtMs: 0, throttleMs: 60_000, recoverAborted })).toBe(decision);
});

test('a gate that closed stays closed and tells so once', () => {
  let active = true;
  // The throw shows that a failing callback neither escapes from the gate nor changes its answer.
  const onStop = jest.fn(() => {
    throw new Error('no log');
  });
  const gate = createScopeWorkerGate(() => active, onStop);
  expect(gate()).toBe(true);
  active = false;
  expect(gate()).toBe(false);
  active = true;
  expect(gate()).toBe(false);
  expect(onStop).toHaveBeenCalledTimes(1);
});

describe('the public address is asked for again', () => {
  let availableAt = 0;
  let missing = true;
  const onRefetch = jest.fn();
  // The clock and timer functions are picked up when a watch is made, so this must be called after
  // the fake timers are installed.
  const createWatch = () =>
    createPublicIpRefetchWatch({
      now: Date.now,
      setTimer: setTimeout,
      clearTimer: clearTimeout,
      lastMainPoolAvailableAtMs: () => availableAt,
      isStillMissing: () => missing,
      onRefetch,
    });

  beforeEach(() => {
    jest.useFakeTimers({ now: 1_000_000 });
    onRefetch.mockClear();
    availableAt = 0;
    missing = true;
  });
  afterEach(() => jest.useRealTimers());

  test('once the main pool answers after the failure, which ends the watch', () => {
    const watch = createWatch();
    watch.start(Date.now(), null, false);
    jest.advanceTimersByTime(7_000);
    expect(onRefetch).not.toHaveBeenCalled();
    watch.noteFailed(Date.now());
    // Evidence has to be later than the failure, hence the extra millisecond. The check at 10 s
    // finds it, 3,000 ms after the failure at 7 s.
    availableAt = Date.now() + 1;
    jest.advanceTimersByTime(3_000);
    expect(onRefetch).toHaveBeenCalledWith('main_pool_evidence', { since_connect_ms: 10_000, since_failed_ms: 3_000 });
    expect(watch.isArmed()).toBe(false);
    expect([watch.settle(), watch.settle()]).toEqual(['main_pool_evidence', null]);
  });

  test('at once after a rebuild, and after 60 s without evidence', () => {
    const watch = createWatch();
    watch.start(Date.now(), null, true);
    expect(onRefetch).toHaveBeenCalledWith('post_rebuild', { since_connect_ms: 0, since_failed_ms: -1 });
    watch.noteFailed(Date.now());
    jest.advanceTimersByTime(60_000);
    // The reason from the rebuild is still pending, which holds back the check at 60 s. After
    // settle() the one at 65 s may ask.
    expect(onRefetch).toHaveBeenCalledTimes(1);
    watch.settle();
    jest.advanceTimersByTime(5_000);
    expect(onRefetch).toHaveBeenLastCalledWith('fallback_timer', { since_connect_ms: 65_000, since_failed_ms: 65_000 });
  });

  test('neither when it is no longer missing, nor after a cancel or ten minutes', () => {
    const watch = createWatch();
    missing = false;
    watch.start(Date.now(), Date.now(), false);
    // The check at exactly 600,000 ms is no longer below the limit and sets no further timer.
    jest.advanceTimersByTime(600_000);
    expect(watch.isArmed()).toBe(false);
    missing = true;
    watch.start(Date.now(), Date.now(), false);
    watch.cancel();
    jest.advanceTimersByTime(600_000);
    expect(onRefetch).not.toHaveBeenCalled();
  });
});
