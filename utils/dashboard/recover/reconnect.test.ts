/*
 * Runs reconnectMember on fake timers through a real rebuild, store and tunnel lock, with only the
 * profile build, the log and the engine replaced. Each replaced build or engine call goes through
 * `step`, which notes its name and time, takes 100 ms and then rejects if a failure is queued for
 * that name. Tests thus read both the order and the pauses of the rounds from `calls`.
 * `beforeEach` makes the lists and the rebuild anew, and it has to provide the engine before a run
 * begins.
 */
import { systemClock } from '@/utils/common/clock';
import { buildMemberProfile, MemberConnectError, type BuiltMemberProfile } from '@/utils/member-connection/connect';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { createStore } from '@/utils/screen';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { runTunnelOp, setTunnelLockReporter } from '@/utils/tunnel/tunnel-op';
import { createEvents, type OpenedTunnel } from '../events';
import { createHeld } from '../held';
import { createRebuild, type Rebuild } from '../rebuild/rebuild';
import { initialState } from '../state';
import { reconnectMember } from './reconnect';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/member-connection/connect/build', () => ({ buildMemberProfile: jest.fn() }));

const REQUEST = { preferredNodeId: 7, intent: 'manual', routingMode: 'smart' } as const;
const TICKET = { nodeId: 8, ticketExpiresAt: 1_800_000, refreshBeforeMs: 120_000 };
const STEP_MS = 100;

/** Each as "name@ms". */
let calls: string[];
/** What the next calls of a step reject with. */
let failures: Record<string, unknown[]>;
let rebuild: Rebuild;
let opened: OpenedTunnel[];

const pass = jest.advanceTimersByTimeAsync;
const names = () => calls.map((call) => call.split('@')[0]);
/**
 * Takes the reconnect's place with a close run that ends at once and does nothing to the engine,
 * so that being overtaken is tested by itself.
 */
const overtake = () => rebuild.beginClose().end();
const closeForGood = () => void runTunnelOp('close_terminal', async () => undefined, { waitMs: 10_000 });

/**
 * A rejection becomes the resolved value, so it is not left unhandled while a test still moves the
 * clock.
 */
function reconnect(): Promise<unknown> {
  const run = rebuild.begin('net_reconnect');
  return reconnectMember(run, REQUEST).catch((error: unknown) => error);
}

async function step(name: string): Promise<void> {
  calls.push(`${name}@${Date.now()}`);
  // Taken from the queue at the start but thrown after the delay: each call uses up one failure,
  // and an empty queue means success.
  const failure = failures[name]?.shift();
  await new Promise((resolve) => setTimeout(resolve, STEP_MS));
  if (failure) throw failure;
}

beforeEach(() => {
  // The clock starts at 0, so the times in `calls` count from the start of the test.
  jest.useFakeTimers({ now: 0, doNotFake: ['nextTick', 'queueMicrotask'] });
  calls = [];
  failures = {};
  opened = [];
  const events = createEvents();
  events.on('opened', (tunnel) => void opened.push(tunnel));
  const store = createStore(initialState());
  rebuild = createRebuild({ store, held: createHeld(systemClock), events, clock: systemClock });
  jest.mocked(buildMemberProfile).mockImplementation(async () => {
    await step('build');
    return { profile: '{}', nodeName: '香港 01', ...TICKET } as BuiltMemberProfile;
  });
  // `close` hands its first argument to `step`, which lists a close under its reason instead of
  // under "close".
  provideEngine({ setProfile: () => step('load'), open: () => step('open'), close: step } as unknown as TunnelEngine);
});
afterEach(() => {
  overtake();
  jest.useRealTimers();
});

test('rounds that fail at any step are repeated after 1, 2 and 4 s, without a close; the probes end once', async () => {
  failures = { build: [new MemberConnectError('NETWORK_ERROR', 0)], load: [new Error()], open: [new Error()] };
  const scope = getVpnProbeScope();
  const end = reconnect();
  // At 3,600 ms the third round's open has begun, at 3,500, and renewed the scope. The fourth
  // opens at 7,800; a second renewal there would abort `renewedScope`.
  await pass(3_600);
  const renewedScope = getVpnProbeScope();
  await pass(10_000);

  expect([await end, opened]).toMatchObject([true, [{ road: 'net_reconnect', askedNodeId: 7, ...TICKET }]]);
  expect(calls.join(' ')).toBe(
    'build@0 build@1100 load@1200 build@3300 load@3400 open@3500 build@7600 load@7700 open@7800',
  );
  expect(buildMemberProfile).toHaveBeenLastCalledWith({ nodeId: 7, intent: 'manual' }, {}, 'smart');
  expect([scope.signal.aborted, renewedScope.signal.aborted]).toEqual([true, false]);
});

test.each([
  ['NETWORK_ERROR', 4],
  ['CONCURRENT_CONNECTION_LIMIT', 1],
])('it gives up with %s after %i builds', async (errorCode, builds) => {
  // Nine failures outnumber the four rounds, so the queue cannot be what ends the builds.
  failures = { build: Array(9).fill(new MemberConnectError(errorCode, 0)) };
  const end = reconnect();
  await pass(60_000);
  expect(await end).toMatchObject({ errorCode });
  expect(calls).toHaveLength(builds);
});

// With 100 ms a step, 50, 150 and 250 ms fall in the middle of build, load and open. Only a
// terminal close during the open leads to a closing call for the tunnel that still came up.
test.each([
  ['another run', 50, ['build']],
  ['another run', 150, ['build', 'load']],
  ['another run', 250, ['build', 'load', 'open']],
  ['a terminal close', 50, ['build']],
  ['a terminal close', 250, ['build', 'load', 'open', 'member_reconnect_reaped_post_open']],
] as const)('%s at %i ms cancels it after %j', async (who, atMs, expected) => {
  const reported = jest.fn();
  setTunnelLockReporter(reported);
  const end = reconnect();
  await pass(atMs);
  if (who === 'another run') overtake();
  else closeForGood();
  await pass(60_000);
  expect([await end, opened, names()]).toEqual([false, [], expected]);
  const reaped = { event: 'reaped_post_open', label: 'open', origin: 'net_reconnect', close_ok: true };
  expect(reported.mock.calls).toEqual(expected.length === 4 ? [[reaped]] : []);
});

test('one that is overtaken while it waits for the tunnel lock never reaches the engine', async () => {
  // Holds the lock until 1,000 ms. The build is done at 100 ms without it; the load would have to
  // wait, and is overtaken at 500.
  void runTunnelOp('close_nonterminal', () => new Promise((resolve) => setTimeout(resolve, 1_000)), { waitMs: 0 });
  const end = reconnect();
  await pass(500);
  overtake();
  await pass(1_000);
  expect([await end, names()]).toEqual([false, ['build']]);
});

test('one that is overtaken between two rounds ends at once and leaves no timer', async () => {
  failures = { build: [new Error()] };
  const end = reconnect();
  await pass(500);
  overtake();
  // Checked before anything is awaited: the pause after the failed build would last until 1,100
  // ms, and overtaking has to clear its timer right away.
  expect(jest.getTimerCount()).toBe(0);
  expect([await end, names()]).toEqual([false, ['build']]);
});
