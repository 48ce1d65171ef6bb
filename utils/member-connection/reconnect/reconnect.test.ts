/*
 * Runs a member's reconnect on a fake clock that starts at 0, from the network change that
 * triggers it to its end. The profile builder and the engine are fakes, while the rounds, the
 * tunnel lock and the probe scope are real. Each fake step logs its name and start time, takes 100
 * ms and then throws if a failure is queued for it. The tests share the one reconnect of the
 * module, so a disarm follows each of them.
 */
import { changeNetwork } from '@/tests/platform/network-state';
import { buildMemberProfile, MemberConnectError, type BuiltMemberProfile } from '@/utils/member-connection/connect';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { runTunnelOp, setTunnelLockReporter } from '@/utils/tunnel/tunnel-op';
import { armMemberReconnect, disarmMemberReconnect, reconnectMember } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
// Replaces only the builder, so that MemberConnectError stays the real class, which the rounds
// test for with instanceof.
jest.mock('@/utils/member-connection/connect/build', () => ({ buildMemberProfile: jest.fn() }));

const REQUEST = { preferredNodeId: 7, intent: 'manual', routingMode: 'smart' } as const;
/**
 * The ticket is for node 8 although 7 is preferred, which shows that the result names the node of
 * the built profile.
 */
const TICKET = { nodeId: 8, ticketExpiresAt: 1_800_000, refreshBeforeMs: 120_000 };
const CONNECTED = { status: 'connected', ...TICKET };
const STEP_MS = 100;

/** Each as "name@ms". */
let calls: string[];
/** What the next calls of a step reject with. */
let failures: Record<string, unknown[]>;

const pass = jest.advanceTimersByTimeAsync;
const names = () => calls.map((call) => call.split('@')[0]);
const reconnect = (callerWants?: () => boolean) =>
  reconnectMember(REQUEST, callerWants).catch((error: unknown) => error);
const closeForGood = () => void runTunnelOp('close_terminal', async () => undefined, { waitMs: 10_000 });
const moveTo = (type: string) => changeNetwork({ type, isConnected: type !== 'none' });

async function step(name: string): Promise<void> {
  calls.push(`${name}@${Date.now()}`);
  // Taken from the queue at the start but thrown after the pause, so a failing step lasts as long
  // as a good one.
  const failure = failures[name]?.shift();
  await new Promise((resolve) => setTimeout(resolve, STEP_MS));
  if (failure) throw failure;
}

beforeEach(() => {
  jest.useFakeTimers({ now: 0, doNotFake: ['nextTick', 'queueMicrotask'] });
  calls = [];
  failures = {};
  moveTo('wifi');
  jest.mocked(buildMemberProfile).mockImplementation(async () => {
    await step('build');
    return { profile: '{}', nodeName: '香港 01', ...TICKET } as BuiltMemberProfile;
  });
  provideEngine({ setProfile: () => step('load'), open: () => step('open'), close: step } as unknown as TunnelEngine);
});
afterEach(() => {
  disarmMemberReconnect();
  jest.useRealTimers();
});

// Each change restarts the wait of 1.5 s. One change at 500 ms triggers at 2,000; changes at 500,
// 1,000 and 1,500 trigger once, at 3,000. Losing the network forgets the last type, so the
// cellular that follows counts as a first report.
test.each([
  ['wifi cellular', [2_000]],
  ['wifi cellular wifi cellular', [3_000]],
  ['wifi none cellular', []],
  ['wifi vpn wifi', []],
])('networks %s, half a second apart, trigger at %j', async (types, expected) => {
  const triggers: number[] = [];
  // Arming again replaces this handler; were it still in place, -1 would turn up among the
  // triggers.
  armMemberReconnect(() => triggers.push(-1));
  armMemberReconnect(() => triggers.push(Date.now()));
  for (const type of types.split(' ')) {
    moveTo(type);
    await pass(500);
  }
  await pass(5_000);
  expect(triggers).toEqual(expected);
});

test('a disarm drops the change that is being waited out, and all later ones', async () => {
  const handler = jest.fn();
  armMemberReconnect(handler);
  // A watcher needs one network to compare with, so it is the step to cellular that starts the
  // wait.
  ['wifi', 'cellular'].forEach(moveTo);
  disarmMemberReconnect();
  ['wifi', 'cellular'].forEach(moveTo);
  await pass(5_000);
  expect(handler).not.toHaveBeenCalled();
});

test('rounds that fail at any step are repeated after 1, 2 and 4 s, without a close; the probes end once', async () => {
  // The first build fails at 100 ms, the first load at 1,300 and the first open at 3,600. Adding
  // the pauses of 1, 2 and 4 s gives the builds at 1,100, 3,300 and 7,600.
  failures = { build: [new MemberConnectError('NETWORK_ERROR', 0)], load: [new Error()], open: [new Error()] };
  const scope = getVpnProbeScope();
  const end = reconnect();
  // The first open began at 3,500 and renewed the scope just before. The open at 7,800 must leave
  // that new scope alone.
  await pass(3_600);
  const renewedScope = getVpnProbeScope();
  await pass(10_000);

  expect(await end).toEqual(CONNECTED);
  expect(calls.join(' ')).toBe(
    'build@0 build@1100 load@1200 build@3300 load@3400 open@3500 build@7600 load@7700 open@7800',
  );
  expect(buildMemberProfile).toHaveBeenLastCalledWith({ nodeId: 7, intent: 'manual' }, {}, 'smart');
  expect([scope.signal.aborted, renewedScope.signal.aborted]).toEqual([true, false]);
});

test.each([
  ['NETWORK_ERROR', 4, new MemberConnectError('NETWORK_ERROR', 0)],
  ['CONCURRENT_CONNECTION_LIMIT', 1, new MemberConnectError('CONCURRENT_CONNECTION_LIMIT', 409)],
  ['MEMBER_RECONNECT_FAILED', 4, 'no error object'],
])('it gives up with %s after %i builds', async (errorCode, builds, failure) => {
  // Nine failures are more than four rounds can use up, so the number of builds shows when the
  // rounds stop by themselves.
  failures = { build: Array(9).fill(failure) };
  const end = reconnect();
  await pass(60_000);
  expect(await end).toMatchObject({ errorCode });
  expect(calls).toHaveLength(builds);
});

// The times fall in the middle of build, load and open, which take 100 ms each. The step under way
// ends, and no later one starts. Only a terminal close during the open adds a close of the new
// tunnel; a disarm at that point just turns the result into "cancelled".
test.each([
  ['a disarm', 50, ['build']],
  ['a disarm', 150, ['build', 'load']],
  ['a disarm', 250, ['build', 'load', 'open']],
  ['the caller', 50, ['build']],
  ['a terminal close', 50, ['build']],
  ['a terminal close', 250, ['build', 'load', 'open', 'member_reconnect_reaped_post_open']],
] as const)('%s at %i ms cancels it after %j', async (who, atMs, expected) => {
  let isWanted = true;
  const reported = jest.fn();
  setTunnelLockReporter(reported);
  const stops = {
    'a disarm': disarmMemberReconnect,
    'a terminal close': closeForGood,
    'the caller': () => (isWanted = false),
  };
  const end = reconnect(() => isWanted);
  await pass(atMs);
  stops[who]();
  await pass(60_000);
  expect([await end, names()]).toEqual(['cancelled', expected]);
  const reaped = { event: 'reaped_post_open', label: 'open', origin: 'net_reconnect', close_ok: true };
  expect(reported.mock.calls).toEqual(expected.length === 4 ? [[reaped]] : []);
});

test('a disarm while it waits for the tunnel lock keeps it from the engine', async () => {
  // Holds the lock until 1,000 ms. The build is done at 100, the disarm comes at 500, and the
  // reconnect finds itself unwanted once it gets the lock, before it loads a profile.
  void runTunnelOp('close_nonterminal', () => new Promise((resolve) => setTimeout(resolve, 1_000)), { waitMs: 0 });
  const end = reconnect();
  await pass(500);
  disarmMemberReconnect();
  await pass(1_000);
  expect([await end, names()]).toEqual(['cancelled', ['build']]);
});

test('a disarm between two rounds ends it at once and leaves no timer', async () => {
  failures = { build: [new Error()] };
  const end = reconnect();
  await pass(500);
  disarmMemberReconnect();
  // Checked before anything is awaited: the disarm itself must clear the timer of the 1 s pause
  // that began at 100 ms.
  expect(jest.getTimerCount()).toBe(0);
  expect([await end, names()]).toEqual(['cancelled', ['build']]);
});

// The first reconnect starts at 1,500 ms and its build fails at 3,550. The change at 2,000
// triggers at 3,500, just before that, so an error that would otherwise be thrown becomes
// "cancelled".
test('a new change supersedes the running reconnect, whose failure then counts for nothing', async () => {
  jest.mocked(buildMemberProfile).mockImplementationOnce(async () => {
    await new Promise((resolve) => setTimeout(resolve, 2_050));
    throw new MemberConnectError('CONCURRENT_CONNECTION_LIMIT', 409);
  });
  const ends: unknown[] = [];
  armMemberReconnect(() => void reconnect().then((end) => ends.push(end)));
  ['wifi', 'cellular'].forEach(moveTo);
  await pass(2_000);
  moveTo('wifi');
  await pass(60_000);
  expect(ends).toEqual(['cancelled', CONNECTED]);
});
