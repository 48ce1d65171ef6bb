/*
 * Plays the soft validation against scripted hosts, scripted byte counters and a fake clock, and
 * at the end against a simulated engine. The engine set up before each test reads this module's
 * variables at every call, so a test steers a running check by assigning them. Running checks are
 * shared by tunnel, so a test that wants a check of its own calls `cancelVpnProbes` first.
 * `validate` plays one check to its end, while `watch` lets a test look at one halfway.
 */
import { VEdo } from '@/libs/vedo';
import { GOOGLE_CONNECTIVITY_CHECK_URL } from '@/settings/google-reach';
import { RAW_TRACE_PAGE_URL, TRACE_PAGE_URL } from '@/settings/public-ip';
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { playService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { subscribeDiagnosticEvent } from '@/utils/diagnostics/events';
import { fetchPublicIPSnapshot, markNodeSwitchInFlight } from '@/utils/probes/public-ip';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { provideEngine, vedo, type ThroughputCounters, type TunnelEngine } from '@/utils/tunnel/engine';
import { validateVpnDataPlaneSoft, type SoftValidationResult } from '.';

const hostOf = (url: string) => new URL(url).host;
const [TRACE, RAW, GATE] = [hostOf(TRACE_PAGE_URL), hostOf(RAW_TRACE_PAGE_URL), hostOf(GOOGLE_CONNECTIVITY_CHECK_URL)];
/**
 * All three lie in blocks reserved for documentation. HOME stands for the address before the
 * tunnel, EXIT for the node's, STRANGER for neither.
 */
const [HOME, EXIT, STRANGER] = ['198.51.100.20', '203.0.113.9', '192.0.2.77'];
const SKIP = { softValidationSkip: true };

/**
 * Tests change this object in place, because `serveHosts` was handed this very one; a new object
 * would not reach it.
 */
let hosts: Record<string, HostScript>;
let seen: ReturnType<typeof serveHosts>;
let counters: ThroughputCounters | null;
let status: string;

/**
 * No address is played as a 502, so the request is answered but yields nothing to read.
 */
const echo = (ip: string | null): HostScript => (ip ? { body: `ip=${ip}` } : { status: 502 });
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

/**
 * Puts a new object in place instead of changing the old one, so that a reading taken earlier
 * keeps its numbers. From null it starts at zero.
 */
function carry(bytes: number): void {
  counters = { uplinkTotal: (counters?.uplinkTotal ?? 0) + bytes, downlinkTotal: counters?.downlinkTotal ?? 0 };
}

/** Runs a check on a tunnel of its own, which carries so many bytes meanwhile. */
async function validate(bytes: number, ...question: Parameters<typeof validateVpnDataPlaneSoft>) {
  // Without a new generation the call could join a check that still runs, and get the answer to
  // another question.
  cancelVpnProbes();
  const result = validateVpnDataPlaneSoft(...question);
  // Comes after the call, so that the bytes count as gained during the check and not as part of
  // its starting point.
  carry(bytes);
  // Longer than the 25 seconds a check may take, so the result is settled when it is awaited; on a
  // fake clock it would otherwise never come.
  await pass(40_000);
  return result;
}

/**
 * `result` stays undefined while the check runs, which a test can read without awaiting and so
 * without getting stuck.
 */
function watch(check: Promise<SoftValidationResult>): { result?: SoftValidationResult } {
  const watched: { result?: SoftValidationResult } = {};
  void check.then((result) => (watched.result = result));
  return watched;
}

beforeEach(() => {
  jest.useFakeTimers();
  cancelVpnProbes();
  counters = { uplinkTotal: 50_000, downlinkTotal: 50_000 };
  status = 'connected';
  provideEngine({ getLatestThroughput: () => counters, getStatus: async () => status } as TunnelEngine);
  hosts = {};
  seen = serveHosts(hosts);
});
afterEach(() => jest.useRealTimers());

type Address = string | null;

// The limit for traffic is 1,024 bytes: that many verify a tunnel even with a strange address, and
// 1,023 do not. In the second row and the last, neither the list nor the former address is usable,
// and a single byte carried makes the difference. The spaces in the first row must not keep the
// exit from matching.
test.each<[string, Address, Address, string[], Address, number, Address]>([
  // The reason; the echoed and the raw address; the node's exits; the address before; bytes; the address settled on.
  ['service-probe-ok', EXIT, null, [` ${EXIT} `], null, 0, EXIT],
  ['service-probe-ok', EXIT, null, ['none'], null, 1, EXIT],
  ['raw-ip-probe-ok', HOME, EXIT, [], HOME, 0, EXIT],
  ['throughput-delta-ok', STRANGER, HOME, [EXIT], HOME, 1_024, STRANGER],
  ['all-probes-failed', null, null, [EXIT], null, 1_023, null],
  ['same-ip-as-underlay', HOME, HOME, [EXIT], HOME, 0, HOME],
  ['unexpected-exit-ip', STRANGER, STRANGER, [EXIT], HOME, 0, STRANGER],
  ['unknown', null, STRANGER, [EXIT], null, 0, STRANGER],
  ['ip-signal-without-tunnel-evidence', EXIT, EXIT, [], '--', 0, EXIT],
])('%s: echoed %s, raw %s, exits %j, before %s', async (reason, echoed, rawIp, exits, previousIp, bytes, ip) => {
  Object.assign(hosts, { [TRACE]: echo(echoed), [RAW]: echo(rawIp) });
  // Hides the engine's `status` of the same name, which stays 'connected' here.
  const status = reason.endsWith('-ok') ? 'verified' : 'unverified';
  expect(await validate(bytes, previousIp, exits)).toEqual({ status, reason, ip, rawIp, throughput: counters });
});

// Runs once with the list and once without. The traffic would be enough, but `check` reads the
// engine's state after the verdict, and an ended tunnel replaces whatever was found.
test.each([[], [SKIP]])('no address speaks for a tunnel that the system has ended', async (...options) => {
  Object.assign(hosts, { [TRACE]: echo(HOME), [RAW]: echo(HOME) });
  status = 'disconnected';
  expect(await validate(2_000, null, [], ...options)).toMatchObject({ reason: 'vpn-probe-cancelled', ip: null });
});

test('counters that come late are waited for, and only what they gain from then on counts', async () => {
  counters = null;
  const late = watch(validateVpnDataPlaneSoft());
  // Past the first five seconds, with the counters still null.
  await pass(5_000 + 750);
  carry(90_000);
  await pass(1_500);
  // The 90,000 bytes are where counting starts, not a gain; had they counted, the verdict would be
  // in by now.
  expect(late.result).toBeUndefined();
  carry(1_024);
  await pass(2_500);
  expect(late.result?.reason).toBe('throughput-delta-ok');

  // The first check has settled and left `flights`, so the same tunnel gets a new one here.
  const restarted = watch(validateVpnDataPlaneSoft());
  // The totals fall below where they stood, as after a restart of the counters; the 1,024 bytes
  // since then must still count.
  counters = { uplinkTotal: 0, downlinkTotal: 1_024 };
  await pass(5_000);
  expect(restarted.result?.reason).toBe('throughput-delta-ok');
});

test("callers of one tunnel share a check, which uses the screen's fresh answer", async () => {
  hosts[TRACE] = echo(EXIT);
  // The second question could not get this answer by itself: its former address is the exit, and
  // its list names another one. It receives the answer to the first.
  const checks = [validateVpnDataPlaneSoft(HOME), validateVpnDataPlaneSoft(EXIT, [STRANGER])];
  await fetchPublicIPSnapshot(true);
  seen.length = 0;
  await pass(10_000);
  expect(await Promise.all(checks)).toMatchObject([{ reason: 'service-probe-ok' }, { reason: 'service-probe-ok' }]);
  // One request in all: the trace page was read just before for the screen, and two callers cause
  // no second round.
  expect(seen.map(({ host }) => host)).toEqual([RAW]);
});

// The first wait lasts until 5,000 ms and the raw address takes 1,000 more, so 5,500 falls among
// the requests. At 6,500 a check without bytes waits for traffic, while one with 2,000 is already
// at the gate, which needs 4,000 to answer.
test.each([
  ['the first wait', 1_000, 0],
  ['the requests', 5_500, 0],
  ['the wait for traffic', 6_500, 0],
  ['the gate', 6_500, 2_000],
])('a tunnel that goes during %s ends its check at once, and the next one gets its own', async (_, atMs, bytes) => {
  Object.assign(hosts, { [RAW]: { status: 502, delayMs: 1_000 }, [GATE]: { delayMs: 4_000 } });
  const old = watch(validateVpnDataPlaneSoft(HOME, [], SKIP));
  carry(bytes);
  await pass(atMs);
  seen.length = 0;
  cancelVpnProbes();
  const next = validateVpnDataPlaneSoft(HOME);
  // Lets promises settle without moving the clock, which shows that the old check ends at once and
  // not at its next timer.
  await pass(0);
  expect(old.result).toMatchObject({ status: 'unverified', reason: 'vpn-probe-cancelled', throughput: null });
  expect(seen).toEqual([]);
  // Early enough, since the next check is still in its first wait.
  hosts[TRACE] = echo(EXIT);
  await pass(20_000);
  expect((await next).reason).toBe('service-probe-ok');
});

test('nothing is probed during a switch of nodes', async () => {
  markNodeSwitchInFlight(true);
  const result = await validateVpnDataPlaneSoft();
  // The mark outlives the test and would make later checks skip.
  markNodeSwitchInFlight(false);
  expect(result).toMatchObject({ status: 'unverified', reason: 'node-switch-in-flight', throughput: counters });
  expect([seen.length, jest.getTimerCount()]).toEqual([0, 0]);
});

describe('a node whose exit cannot be listed', () => {
  // The exit is listed, yet with SKIP the list is not consulted.
  const reasonAfter = async (bytes: number) => (await validate(bytes, HOME, [EXIT], SKIP)).reason;

  test('passes with any new address, and not with silence', async () => {
    expect(await reasonAfter(1_023)).toBe('no-throughput-delta-skip-allowlist');
    hosts[RAW] = echo(STRANGER);
    expect(await reasonAfter(0)).toBe('service-probe-ok-skip-allowlist');
  });

  // The echoed address is the old one, so only the 2,000 bytes speak for the tunnel and the gate
  // decides. Failures are counted across tunnels: the first 403 is forgiven, the 204 ends the row,
  // the next 403 is forgiven again, and the two failures after it are the second and third in a
  // row. Only those two are announced.
  test('is forgiven one failure to reach Google, but not two in a row', async () => {
    const announced = jest.fn();
    const leave = subscribeDiagnosticEvent('youtube_still_broken', announced);
    hosts[TRACE] = echo(HOME);
    const reasons: string[] = [];
    const gates = [{ status: 403 }, { status: 204 }, { status: 403 }, { status: 403 }, { fails: 'timed out' }, {}];
    for (const gate of gates) {
      hosts[GATE] = gate;
      reasons.push(await reasonAfter(2_000));
    }
    leave();
    const passed = 'throughput-delta-ok-skip-allowlist';
    const failed = ['google-reach-gate-fail:http_403', 'google-reach-gate-fail:aborted-5s-timeout'];
    expect(reasons).toEqual([passed, passed, passed, ...failed, passed]);
    expect(announced.mock.calls).toMatchObject([
      [{ source: 'public-ip-reach-gate', errorKind: 'http_403', consecutiveFails: 2 }],
      [{ consecutiveFails: 3 }],
    ]);
  });

  test('gets no more than what is left of 25 seconds for the gate and for its traffic', async () => {
    // Five seconds of waiting and 17 for the trace page make 22, so a gate that takes four would
    // answer at 26, past the deadline. The check must end at 25 all the same.
    Object.assign(hosts, { [TRACE]: { delayMs: 11_500, bodyDelayMs: 5_500 }, [GATE]: { delayMs: 4_000 } });
    const gated = watch(validateVpnDataPlaneSoft(HOME, [], SKIP));
    carry(2_000);
    await pass(25_000);
    expect(gated.result?.reason).toBe('throughput-delta-ok-skip-allowlist');

    cancelVpnProbes();
    const silent = watch(validateVpnDataPlaneSoft(HOME, [], SKIP));
    await pass(25_000);
    expect(silent.result?.reason).toBe('soft-validation-deadline');
  });
});

test("on the simulated engine, a tunnel is verified by its node's exit; a dead one and none are not", async () => {
  const { state } = playService();
  const engine = startSimulatedEngine();
  provideEngine(new VEdo());
  await signIn();
  const exit = state.nodes.list.find(({ nodeId }) => nodeId === 103)?.probeIp ?? '';
  // `carry` changes only this module's counters, which the engine used here does not read, so the
  // address alone has to verify the tunnel.
  const reasonNow = async () => (await validate(0, state.clientConfig.caller.ip, [exit])).reason;
  expect(await reasonNow()).toBe('vpn-probe-cancelled');

  const { profile, nodeName } = await buildMemberProfile({ nodeId: 103, intent: 'manual' }, {}, 'global');
  const opened = vedo()
    .initialize()
    .then(() => vedo().setProfile(profile, { nodeName }))
    .then(() => vedo().open())
    .then(() => vedo().statusClientConnect());
  // Opening waits on timers, so the clock must move while it is awaited.
  await Promise.all([opened, pass(5_000)]);
  expect(await reasonNow()).toBe('service-probe-ok');

  const legs = engine.state().running?.legs ?? [];
  engine.testLegs(Object.fromEntries(legs.map(({ tag }) => [tag, 'context deadline exceeded'])));
  // Not 'vpn-probe-cancelled': the tunnel is still up, though none of its legs carries anything.
  expect(await reasonNow()).toBe('all-probes-failed');
});
