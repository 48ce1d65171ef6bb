/*
 * Drives openMemberTunnel and the step time limit with a fake engine and fake timers, while the
 * tunnel lock is the real one. The table test logs the engine calls in order and compares them,
 * and how the open ended, with what the options of the road call for. The other two tests cover an
 * open that a newer one overtakes, and a step that outlasts its limit.
 */
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { runTunnelOp } from '@/utils/tunnel/tunnel-op';
import { assumeNativeCommitted, MemberStepTimeout, openMemberTunnel, withStepTimeout, type MemberOpenRoad } from '.';

const PLAIN: MemberOpenRoad = { origin: 'first_connect', reapTag: 'stopped_post_open' };
/**
 * Switches on every option that PLAIN leaves out. The same failed open therefore ends in a
 * "rollback" close here and in no further call on the plain road.
 */
const REBUILD = { ...PLAIN, rollbackTag: 'rollback', cancelTag: 'stopped', limitsSteps: true, resetsStack: true };

/**
 * With "is stopped" the step itself succeeds, but the tunnel stops being wanted while it runs.
 */
type Upset = `${'setProfile' | 'open'} ${'fails' | 'hangs' | 'is stopped'}` | 'open fails unwanted' | null;

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test.each<[string, Upset, MemberOpenRoad, string[], unknown]>([
  ['plain', null, PLAIN, ['setProfile', 'open'], 'opened'],
  ['rebuilding', null, REBUILD, ['setProfile', 'open', 'reset'], 'opened'],
  ['plain', 'open fails', PLAIN, ['setProfile', 'open'], expect.any(Error)],
  ['rebuilding', 'open fails', REBUILD, ['setProfile', 'open', 'rollback'], expect.any(Error)],
  ['rebuilding', 'open fails unwanted', REBUILD, ['setProfile', 'open', 'rollback'], expect.any(Error)],
  ['rebuilding', 'setProfile fails', REBUILD, ['setProfile'], expect.any(Error)],
  ['rebuilding', 'open hangs', REBUILD, ['setProfile', 'open', 'rollback'], expect.any(MemberStepTimeout)],
  ['plain', 'setProfile is stopped', PLAIN, ['setProfile'], 'cancelled'],
  ['rebuilding', 'setProfile is stopped', REBUILD, ['setProfile', 'stopped'], 'cancelled'],
  ['plain', 'open is stopped', PLAIN, ['setProfile', 'open', 'stopped_post_open'], 'cancelled'],
])('a %s road on which %s', async (_, upset, road, expectedCalls, expectedEnd) => {
  const calls: string[] = [];
  let isWanted = true;
  async function operate(name: string): Promise<void> {
    calls.push(name);
    // "open fails unwanted" also matches the prefix test below, so the open both loses its caller
    // and throws. The rollback close must come all the same.
    if (upset === `${name} fails unwanted`) isWanted = false;
    if (upset?.startsWith(`${name} fails`)) throw new Error('refused');
    // Never settles, so only the time limit of the rebuilding road can end this step.
    if (upset === `${name} hangs`) await new Promise(() => undefined);
    if (upset !== `${name} is stopped`) return;
    isWanted = false;
    // Not awaited, because this runs inside the open that holds the lock. After the open,
    // openMemberTunnel asks shouldReapOpen and not isWanted, so clearing the flag alone would
    // bring no "stopped_post_open".
    void runTunnelOp('close_terminal', async () => undefined, { waitMs: 10_000 });
  }
  const engine = {
    setProfile: () => operate('setProfile'),
    open: () => operate('open'),
    resetNetworkStack: () => operate('reset'),
    close: operate,
  };
  provideEngine(engine as unknown as TunnelEngine);

  const end = openMemberTunnel({ profile: '{}', nodeName: '香港 01' }, road, () => isWanted).catch((error: unknown) => error);
  // Exactly the default step limit, so a hanging open is given up just within this time.
  await jest.advanceTimersByTimeAsync(60_000);
  expect([calls, await end]).toEqual([expectedCalls, expectedEnd]);
});

test('an open whose profile hung does not open beside a newer one, nor close its tunnel', async () => {
  const engine = { setProfile: jest.fn(), open: jest.fn(), close: jest.fn() };
  // Only the first profile hangs. When it wakes at 80 s the second call has taken over, so the
  // first ends as cancelled although isWanted still says yes, and its cancelTag closes nothing.
  engine.setProfile.mockImplementationOnce(() => new Promise((wake) => setTimeout(wake, 80_000)));
  provideEngine(engine as unknown as TunnelEngine);
  const road = { ...PLAIN, cancelTag: 'stopped' };
  const ends = Promise.all([1, 2].map(() => openMemberTunnel({ profile: '{}', nodeName: '香港 01' }, road, () => true)));
  await jest.advanceTimersByTimeAsync(80_000);
  expect([await ends, engine.open.mock.calls.length, engine.close.mock.calls]).toEqual([['cancelled', 'opened'], 1, []]);
});

test('a step that takes too long is given up, and counts as done unless it only built', async () => {
  const failureOf = (step: 'build' | 'open') => {
    // Rejects ten seconds after the 60 s limit, which here holds for the build too, so the late
    // error no longer decides the result.
    const late = new Promise((_, reject) => setTimeout(reject, 70_000));
    return withStepTimeout(late, step).catch((error: unknown) => error);
  };
  const failures = Promise.all([failureOf('build'), failureOf('open')]);
  await jest.advanceTimersByTimeAsync(70_000);
  const [build, open] = await failures;
  expect(open).toEqual(new MemberStepTimeout('open', 60_000));
  const assumed = [build, open, new Error('refused')].map((error) => assumeNativeCommitted(false, error));
  expect(assumed).toEqual([false, true, false]);
  expect(assumeNativeCommitted(true, build)).toBe(true);
  await expect(withStepTimeout(Promise.resolve('done'), 'open')).resolves.toBe('done');
  // A step that settles in time must not leave its 60 s timer behind.
  expect(jest.getTimerCount()).toBe(0);
});
