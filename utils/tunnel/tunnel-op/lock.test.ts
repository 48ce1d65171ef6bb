/*
 * Exercises the queue and the claims of createTunnelLock on fake timers. Time moves only when a
 * test advances it, so waits and their lengths come out as exact numbers. Each test builds its own
 * lock, because call numbers, the last terminal close and the last open to reach the engine live
 * inside it and would carry over. Within a test the order of the calls is the input: each
 * operation or claim takes the next number, and the answers come from comparing those numbers.
 */
import {
  createTunnelLock,
  TUNNEL_CLOSE_WAIT_MS,
  TUNNEL_OPEN_WAIT_MS,
  type TunnelLockEvent,
  type TunnelOpContext,
} from './lock';

const open = { waitMs: TUNNEL_OPEN_WAIT_MS };
const close = { waitMs: TUNNEL_CLOSE_WAIT_MS };

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

const work = (ms: number) => () => new Promise<void>((resolve) => setTimeout(resolve, ms));

test('operations run one after the other in call order, also after a failure', async () => {
  const lock = createTunnelLock();
  const log: string[] = [];
  const step =
    (name: string, fails = false) =>
    async (context: TunnelOpContext) => {
      log.push(`${name} ${context.waitedBehind} ${context.waitedMs}`);
      await work(100)();
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  const first = lock.runTunnelOp('open', step('a', true), open);
  // With nothing ahead of it, the body starts inside the call itself, before any timer moves.
  expect(log).toEqual(['a null 0']);
  // Attached before time advances, so that the rejection already has a handler when it comes.
  const failure = expect(first).rejects.toThrow('a');
  const rest = [lock.runTunnelOp('close_nonterminal', step('b'), close), lock.runTunnelOp('open', step('c'), open)];
  await jest.advanceTimersByTimeAsync(300);
  await failure;
  expect(await Promise.all(rest)).toEqual(['b', 'c']);
  // "c" was called while "b" was the tail, so it names "b" as the one ahead, yet waits 200 ms: 100
  // for "a" and 100 for "b".
  expect(log).toEqual(['a null 0', 'a ends', 'b open 100', 'b ends', 'c close_nonterminal 200', 'c ends']);
});

test('a wait that runs out starts the work beside the holder and reports it', async () => {
  const lock = createTunnelLock();
  const events: TunnelLockEvent[] = [];
  lock.setTunnelLockReporter((event) => {
    events.push(event);
    // The lock swallows what a reporter throws, so the second open must still run.
    throw new Error('a reporter of no use');
  });
  // This body never settles and holds the lock for good, which leaves the time-out as the only way
  // past it.
  void lock.runTunnelOp('open', () => new Promise(() => undefined), open);
  const second = lock.runTunnelOp('open', async ({ overlapped, waitedMs }) => ({ overlapped, waitedMs }), open);
  await jest.advanceTimersByTimeAsync(TUNNEL_OPEN_WAIT_MS);
  expect(await second).toEqual({ overlapped: true, waitedMs: TUNNEL_OPEN_WAIT_MS });
  expect(events).toEqual([{ event: 'wait_timeout', label: 'open', waited_ms: TUNNEL_OPEN_WAIT_MS, holder: 'open' }]);
  expect(jest.getTimerCount()).toBe(0);
});

test('a terminal close overtakes the open before it from the moment of its call, but not a later open', async () => {
  const lock = createTunnelLock();
  const enterAndAsk = async (context: TunnelOpContext) => {
    context.markNativeEntered();
    await work(100)();
    return lock.shouldReapOpen(context);
  };
  const overtaken = lock.runTunnelOp('open', enterAndAsk, open);
  void lock.runTunnelOp('close_nonterminal', work(1), close);
  expect(lock.hasTerminalCloseSinceLastOpen()).toBe(false);
  void lock.runTunnelOp('close_terminal', work(1), close);
  // True while the close is still queued: its number 3 is recorded at the call and exceeds the
  // running open's 1.
  expect(lock.hasTerminalCloseSinceLastOpen()).toBe(true);
  const later = lock.runTunnelOp('open', enterAndAsk, open);
  await jest.advanceTimersByTimeAsync(300);
  expect(await overtaken).toBe(true);
  // The later open has number 4, above the close's 3, so it does not count as stopped.
  expect(await later).toBe(false);
  expect(lock.hasTerminalCloseSinceLastOpen()).toBe(false);
});

test('a claim tells of the stops since, and whose the tunnel is: the last one to come after it decides', () => {
  const lock = createTunnelLock();
  const [first, second] = [lock.claimTunnel(), lock.claimTunnel()];
  const found = () =>
    [first, second].map((claim) => [claim.isStopped() && 'stopped', claim.isSuperseded() && 'superseded']);
  first.markNativeEntered();
  expect(found()).toEqual([
    [false, false],
    [false, false],
  ]);
  second.markNativeEntered();
  expect(found()).toEqual([
    [false, 'superseded'],
    [false, false],
  ]);
  // The stop takes number 3. Being superseded now needs an open above 3, so the second claim's 2
  // no longer counts against the first.
  lock.supersedeTunnel();
  expect(found()).toEqual([
    ['stopped', false],
    ['stopped', false],
  ]);
  lock.claimTunnel().markNativeEntered();
  expect(found()).toEqual([
    ['stopped', 'superseded'],
    ['stopped', 'superseded'],
  ]);
});

test('a close that fails leaves the tunnel that was there, and none after a close that has worked', async () => {
  const lock = createTunnelLock();
  const fail = () => Promise.reject(new Error('busy'));
  async function isClosedAfter(...closes: (() => Promise<unknown>)[]): Promise<boolean> {
    lock.claimTunnel().markNativeEntered();
    for (const body of closes) await lock.runTunnelOp('close_terminal', body, close).catch(() => undefined);
    return lock.hasTerminalCloseSinceLastOpen();
  }
  // The lock is shared on purpose. In the second run the working close is newer than the open, so
  // the failing one after it finds no tunnel to outlive; in the last run a newer open has entered,
  // and the old success no longer matters.
  expect([await isClosedAfter(fail), await isClosedAfter(async () => 'clean', fail)]).toEqual([false, true]);
  expect(await isClosedAfter(fail)).toBe(false);
});

test('a tunnel that is found counts as ending, unless it was looked for after the close had finished', async () => {
  const lock = createTunnelLock();
  const looks = [lock.beginLookForTunnel()];
  void lock.runTunnelOp('close_terminal', work(100), close);
  looks.push(lock.beginLookForTunnel());
  await jest.advanceTimersByTimeAsync(100);
  looks.push(lock.beginLookForTunnel());
  // The order matters, since a look that counts changes the lock. The first two carry 0 and change
  // nothing; the third carries the close's number 1, which then no longer exceeds the last known
  // tunnel.
  const areEnding = looks.map((noteFound) => {
    noteFound();
    return lock.hasTerminalCloseSinceLastOpen();
  });
  expect(areEnding).toEqual([true, true, false]);
});
