/*
 * Checks both guards against doubled work, on fake timers or on times given by hand. The single
 * flight hands out promises, so its tests hold loads open and end them when they choose, then look
 * at which callers shared a run. The coalescer hands out tickets and runs nothing itself, so its
 * tests only pass times to `begin` and read the answers.
 */
import { createRefreshCoalescer, createSingleFlight } from '.';

/** A load whose end the test decides. */
function newLoad() {
  // One entry for each call of the task, in order of the calls. Ending a load that has not begun
  // does nothing.
  const ends: { resolve(): void; reject(error: Error): void }[] = [];
  const task = jest.fn(() => new Promise<void>((resolve, reject) => ends.push({ resolve, reject })));
  return { task, end: (at: number) => ends[at]?.resolve(), fail: (at: number) => ends[at]?.reject(new Error('down')) };
}

describe('a single flight', () => {
  beforeEach(() => jest.useFakeTimers());
  afterEach(() => jest.useRealTimers());

  // Moves no time, but lets pending promise steps run, so that a run that ended clears its place
  // and its waiters go on.
  const settle = () => jest.advanceTimersByTimeAsync(0);

  test('shares the run of its key, and starts another one for another key', async () => {
    const { run } = createSingleFlight();
    const [a, b] = [newLoad(), newLoad()];
    const first = run('a', a.task);
    const joined = run('a', b.task);
    expect([first.outcome, joined.outcome, b.task.mock.calls.length]).toEqual(['fetch', 'joined', 0]);
    expect(joined.promise).toBe(first.promise);
    // There is one place for all keys: this run takes it from the first, which is still under way.
    expect(run('b', b.task).outcome).toBe('fetch');

    a.end(0);
    await first.promise;
    // The end of the first run must leave the place alone, as it belongs to "b" by now.
    expect(run('b', b.task).outcome).toBe('joined');
    expect(run('a', a.task).outcome).toBe('fetch');
  });

  test.each(['end', 'fail'] as const)('gives all who want fresh data one more run after an %s', async (how) => {
    const { run } = createSingleFlight();
    const [a, b] = [newLoad(), newLoad()];
    // The failing case rejects this promise too, and unhandled it would break the test.
    run('a', a.task).promise.catch(() => undefined);
    const waiting = [1, 2, 3].map(() => run('a', b.task, { fresh: true }));
    expect(waiting.map(({ outcome }) => outcome)).toEqual(['queued', 'queued', 'queued']);
    a[how](0);
    await settle();
    expect(b.task).toHaveBeenCalledTimes(1);
    b.end(0);
    await Promise.all(waiting.map(({ promise }) => promise));
    // Three waiters make one run, and none leaves its deadline timer behind.
    expect([b.task.mock.calls.length, jest.getTimerCount()]).toEqual([1, 0]);
  });

  test('waits a minute for a run that hangs, whose late end then changes nothing', async () => {
    const { run } = createSingleFlight();
    const [a, b] = [newLoad(), newLoad()];
    void run('a', a.task);
    await jest.advanceTimersByTimeAsync(20_000);
    void run('a', b.task, { fresh: true });
    // Age counts from the start of the first run: 20,000 + 39,999 = 59,999 ms, one short of stale.
    await jest.advanceTimersByTimeAsync(39_999);
    expect(b.task).not.toHaveBeenCalled();
    await jest.advanceTimersByTimeAsync(1);
    expect(b.task).toHaveBeenCalledTimes(1);
    // The hung run ends after its place was taken, so the newer flight stays and can be joined.
    a.end(0);
    await settle();
    expect(run('a', a.task).outcome).toBe('joined');
  });
});

describe('a refresh coalescer', () => {
  test('owes one more refresh to triggers that came late or for another connection', () => {
    const { begin, end } = createRefreshCoalescer();
    const { ticket } = begin(5, 0);
    expect([begin(5, 1_500), begin(5, 2_000)].map(({ outcome }) => outcome)).toEqual(['coalesced', 'coalesced']);
    expect(end(ticket)).toBe(false);

    const next = begin(5, 10_000).ticket;
    // The first is 2,001 ms old, just past the window; the other has a different key, which is
    // queued at whatever age.
    expect([begin(5, 12_001), begin(6, 12_002)].map(({ outcome }) => outcome)).toEqual(['queued', 'queued']);
    // Only the current ticket ends the refresh, and it does so once: the debt is gone with it.
    expect([end(0), end(ticket), end(next), end(next)]).toEqual([false, false, true, false]);
  });

  test('gives way after a minute, and the old refresh is no longer current', () => {
    const { begin, end, isCurrent } = createRefreshCoalescer();
    const old = begin(5, 0).ticket;
    const { outcome, ticket } = begin(5, 60_000);
    expect([outcome, isCurrent(ticket)]).toEqual(['start', true]);
    // Tickets count from 1, so the 0 of a trigger that did not start is not current.
    expect([isCurrent(old), end(old), isCurrent(0)]).toEqual([false, false, false]);
  });
});
