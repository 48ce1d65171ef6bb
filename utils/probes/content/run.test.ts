/*
 * Plays whole probe runs against a simulated phone, engine and service, on a clock that moves only
 * when a test moves it. A test sets faults, starts a run, advances the time, and then reads what
 * the service received and what the log spy caught. The variables below are filled anew before
 * each test, which therefore starts with an open tunnel and an empty log. Work has to be started
 * before the clock is advanced, since its time-outs fire only then.
 */
import { createHash } from 'node:crypto';
import { VEdo } from '@/libs/vedo';
import { SPEED_TEST_HOST } from '@/settings/speed-test';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { newPhone, startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { startPhoneTimers } from '@/tests/platform/timers';
import { asRecord } from '@/utils/common/check';
import { receiveNativeFireMarker } from '@/utils/fire-marker';
import { joinServices } from '@/utils/launch/join';
import { logger } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { PROBE_SITES } from '@/utils/probes/records';
import { getExitSnapshot, recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { acquireConnectionSwitchState, releaseConnectionSwitchState } from '@/utils/tunnel/connection-switch';
import { provideEngine, vedo } from '@/utils/tunnel/engine';
import { probeContentPlane, startG5FirstConnectThroughputWindow } from '.';
import { createContentProbe } from './content-probe';

const NODE = { nodeId: 103, protocol: 'sk6' };
const MANUAL = { ...NODE, trigger: 'manual' } as const;
const ROUTE_EXPERIMENT = 'sprint32-googlevideo-route-via-vlessfb-probe-outcome';
const { search, video, microblog, forum, updates, thumbnails, playerApi } = PROBE_SITES;

let probe: ReturnType<typeof createContentProbe>;
let service: PlayedService;
let engine: ReturnType<typeof startSimulatedEngine>;
let timers: ReturnType<typeof startPhoneTimers>;
const written = jest.spyOn(logger, 'logApp');

/**
 * The async variant lets promise callbacks run between timers, so a timer set by such a callback
 * still fires within the same advance.
 */
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

/**
 * Moves the clock first and awaits afterwards: awaiting first would hang on any work that needs a
 * timer. Work that has not settled after `ms` keeps the test waiting.
 */
async function finish<T>(work: Promise<T>, ms = 60_000): Promise<T> {
  await pass(ms);
  return work;
}

/**
 * Compares the whole message, so 'summary' does not also pick up 'axis-a summary' or 'lite
 * summary'.
 */
const lines = (message: string) => written.mock.calls.filter((call) => call[1] === `[ContentPlaneProbe] ${message}`);
/**
 * Markers are read from the log spy, which sees them as entries with a tag and a context.
 */
const markers = (tag: string) =>
  written.mock.calls
    .map(([, , data]) => asRecord(data))
    .filter((data) => data?.['fireMarkerTag'] === tag)
    .map((data) => data?.['ctx']);
const events = () =>
  service.state.reports.connectivityEvents.filter((one) => one['eventType'] === 'content_plane_probe');

/**
 * Gives the native box the method the probe asks for its render outcome. A test that skips this
 * runs without the method.
 */
function playRenderOutcome(getLastPlayerRenderOutcomeSnapshot: () => Promise<unknown>): void {
  Object.assign(native.box ?? {}, { getLastPlayerRenderOutcomeSnapshot });
}

async function connect(): Promise<void> {
  const { profile } = await buildMemberProfile({ nodeId: NODE.nodeId, intent: 'diagnostic' }, {}, 'global');
  await vedo().initialize();
  await vedo().setProfile(profile, { nodeName: '日本 01' });
  await vedo().open();
}

/**
 * Leaves the screen and returns with no time between, then allows 310 seconds. That covers the
 * short delay before the new probe and the time-outs of a stalled one.
 */
async function comeBack(): Promise<void> {
  changeAppState('background');
  changeAppState('active');
  await pass(310_000);
}

// Fake timers come first, so that everything built after them runs on the test's clock. The log is
// cleared last, which keeps the lines of sign-in and connect out of the tests' counts.
beforeEach(async () => {
  changeAppState('active');
  timers = startPhoneTimers();
  probe = createContentProbe();
  service = playService();
  engine = startSimulatedEngine(newPhone(), service.state.tickets);
  provideEngine(new VEdo());
  await signIn();
  await finish(connect());
  written.mockClear();
});
// The tunnel is closed while the timers are still fake, because finish() advances them.
afterEach(async () => {
  changeAppState('active');
  await finish(vedo().close());
  jest.useRealTimers();
});

// A first-connect request only arms the debounce of five seconds. It is the minute added by
// finish() that lets the run take place.
test('after a connect, a healthy tunnel is measured through and through and reported once', async () => {
  await finish(probe.probeContentPlane({ ...NODE, trigger: 'first-connect' }));

  // The code reads passed/total, then the trigger: nine of nine sites here. Two of the nine are
  // diagnostic only, which leaves the videoPass of 7 below.
  expect(events()).toMatchObject([{ ...NODE, errorCode: 'content_plane:9/9:first-connect:vid=0' }]);
  const { summary } = probe.getLastContentPlaneProbeSnapshot();
  expect(summary).toMatchObject({ stale: false, videoPass: 7, videoArtifactExcluded: 2, segment_reachable_any: true });
  expect(summary?.sustained_kbps).toBeGreaterThan(700);
  expect(lines('summary')).toMatchObject([['info', expect.anything(), { deviceClass: 'android-Test phone' }]]);
  expect(lines('axis-a summary')[0]?.[2]).toMatchObject({ hosts: 4, pass: 1, signedFailmodes: ['signed_video_ok'] });
  expect(service.received('https://t.me')).toHaveLength(1);
  expect(markers(ROUTE_EXPERIMENT)).toEqual([]);

  // The expected hash is taken over this exact text, so key order and spacing count. Only the
  // first 24 hex digits are kept.
  const client = '{"clientName":"ANDROID","clientVersion":"19.09.37","androidSdkVersion":30,"hl":"en","gl":"US"}';
  const hash = `sha256:${createHash('sha256').update(client).digest('hex').slice(0, 24)}`;
  expect(markers('sprint41-innertube-player-outcome')).toMatchObject([
    { status: 'OK', innertube_client_ctx_hash: hash },
  ]);
  expect(getExitSnapshot()?.poAttestationStatus).toBe('OK');
});

// Five of the nine sites are given a fault, each of another kind, and the speed test host is
// refused as well.
test('blocked sites are counted, and the way to a site is judged apart from its page', async () => {
  receiveNativeFireMarker('sprint29-a1-domain-resolver', { doh_server: '8.8.8.8', rule_routing: 'via-proxy' });
  service.faults.set(search.url, { body: 'a block page' });
  service.faults.set(video.url, { transport: 'reset' });
  service.faults.set(updates.url, { transport: 'refused' });
  service.faults.set(thumbnails.url, { status: 451 });
  service.faults.set(forum.url, { status: 204 });
  service.faults.set(SPEED_TEST_HOST, { status: 403 });

  const summary = await finish(probe.runContentPlaneProbe(MANUAL));
  // Three sites are excluded here, so six are counted: three pass and three fail. The other two of
  // the five failures are among the excluded.
  expect(summary).toMatchObject({ fail: 5, videoPass: 3, videoFail: 3, videoArtifactExcluded: 3 });
  // The speed is null, not zero, when the throughput sample did not end 'ok'.
  expect(summary.sustained_kbps).toBeNull();
  expect(lines('site result').slice(1, 3)).toMatchObject([
    ['warn', expect.anything(), { siteN: video.label, siteClass: 'google', failmode: 'reset' }],
    ['info', expect.anything(), { siteN: microblog.label, siteClass: 'control', http: 200 }],
  ]);
  expect(markers('sprint29-w6-probe-site-outcome')[7]).toMatchObject({ site_family: 'ytimg.com', http_code: 451 });
  expect(events()).toMatchObject([{ errorCode: 'content_plane:4/9:manual:vid=0' }]);
  expect([...lines('axis-b summary'), ...lines('summary')].map(([level]) => level)).toEqual(['warn', 'warn']);
  // Passes and failures add up to six, and so do the exit codes. Four exits are ok although only
  // two sites passed: a site that answers with the wrong page or status fails while its transport
  // succeeded.
  expect(markers('sprint54-a1-doh-efficacy')).toMatchObject([
    {
      a1_efficacy_class: 'rule_emit_escape_or_fail',
      a1_detour_proxy: true,
      google_family_ok_count: 2,
      google_family_fail_count: 4,
      google_family_worst_http_code: 451,
      google_family_worst_failmode: 'reset',
      google_family_worst_exit_code: 56,
      google_family_exit_code_dist: { ok: 4, recv: 2, dns: 0, tls: 0, timeout: 0, other: 0 },
    },
  ]);
});

test('with every host stalling a run ends, frees its slot and leaves no timer', async () => {
  // Compared after the run, so that a timer which outlives it shows up as a difference.
  const before = timers.left();
  // faults.set returns the function that lifts the fault again.
  const heal = service.faults.set('outside', { transport: 'stall' });
  await finish(probe.probeContentPlane(MANUAL), 300_000);
  expect(timers.left()).toEqual(before);
  expect(getExitSnapshot()?.poAttestationStatus).toBe('timeout');

  heal();
  // The second request gets a run and an event of its own, which it could not if the stalled run
  // still held the slot.
  await finish(probe.probeContentPlane(MANUAL));
  const codes = events().map((event) => event['errorCode']);
  expect(codes).toEqual(['content_plane:0/9:manual:vid=0', 'content_plane:9/9:manual:vid=0']);
});

test('so does a light run, which tells the backend nothing', async () => {
  // The full run comes first because a return to the screen measures the node of the last request,
  // and without one there is nothing to measure. It also accounts for the single event at the end.
  await finish(probe.probeContentPlane(MANUAL), 300_000);
  const before = timers.left();
  const heal = service.faults.set('outside', { transport: 'stall' });
  await comeBack();
  expect(timers.left()).toEqual(before);
  expect(service.aborted('https://t.me')).toHaveLength(1);

  heal();
  await comeBack();
  // The stalled return passes no site, the healed one all four of the light probe.
  expect(lines('lite summary').map(([, , data]) => data)).toMatchObject([{ pass: 0 }, { pass: 4 }]);
  expect(events()).toHaveLength(1);
});

test('a disconnect aborts the requests of a run, which sends no more and reports nothing', async () => {
  service.faults.set('outside', { transport: 'stall' });
  // Not awaited yet: the run has to be under way when the tunnel closes.
  const run = probe.runContentPlaneProbe(MANUAL);
  await pass(1000);
  const sent = service.received('outside');
  await finish(vedo().close());

  // The elapsed time is exactly the second that passed before the close. The run ended with the
  // tunnel and did not sit out its time-outs.
  expect(await run).toMatchObject({ total: 0, results: [], elapsedMs: 1000, stale: true, switchSuppressed: false });
  // As many requests were aborted as had been sent, and the number received has not grown since.
  expect([service.aborted('outside').length, service.received('outside').length]).toEqual([sent.length, sent.length]);
  expect([events(), lines('site result'), probe.getLastContentPlaneProbeSnapshot().summary]).toEqual([[], [], null]);
});

test.each([
  ['the system has ended the tunnel', () => engine.stopTunnel('revoked')],
  ['the engine says nothing', () => engine.play('getStatus', { neverSettles: true })],
])('nobody is asked past the tunnel when %s, and the next one is measured at once', async (_, lose) => {
  // This resolves once the debounce is armed, so the tunnel is lost before the first probe fires.
  // The return to the screen and the two manual runs then try in turn, and none may send a
  // request.
  await probe.probeContentPlane({ ...NODE, trigger: 'first-connect' });
  lose();
  await pass(60_000);
  await comeBack();
  await finish(probe.probeContentPlane(MANUAL));
  expect(await finish(probe.runContentPlaneProbe(MANUAL))).toMatchObject({ total: 0, stale: true });
  expect([service.received('outside'), events()]).toEqual([[], []]);

  // With the engine answering again and a new connect, one event arrives: the failed attempts have
  // left nothing behind that blocks a run.
  engine.reset();
  await finish(connect());
  await finish(probe.probeContentPlane({ ...NODE, trigger: 'first-connect' }));
  expect(events()).toHaveLength(1);
});

// An ended tunnel and a silent engine are different states. The first discards the findings (total
// 0). The second keeps all nine and sends the event, but follow-up requests start only when the
// tunnel is known to be up.
test.each([
  ['system ends the tunnel says nothing of the node', () => engine.stopTunnel('revoked'), 0],
  ['engine falls silent keeps its findings', () => engine.play('getStatus', { neverSettles: true }), 9],
])('a run under which the %s, and asks no more', async (_, lose, total) => {
  // The stalled player request keeps the run open, so the tunnel is lost in the middle of it.
  service.faults.set(playerApi.url, { transport: 'stall' });
  const run = probe.runContentPlaneProbe(MANUAL);
  await pass(1000);
  lose();
  expect(await finish(run)).toMatchObject({ total });
  expect([service.received('https://t.me'), events().length]).toEqual([[], total > 0 ? 1 : 0]);
});

test('a switch suppresses a run, whether it is there first or begins at the very end', async () => {
  let token = acquireConnectionSwitchState();
  // Needs no clock advance: with a switch already there, the run returns before it sends anything.
  expect(await probe.runContentPlaneProbe(MANUAL)).toMatchObject({ stale: true, switchSuppressed: true });
  expect(service.received(search.url)).toEqual([]);
  releaseConnectionSwitchState(token);

  // The render outcome is asked for after the measuring, so taking the token in this callback
  // starts the switch at the last possible moment.
  playRenderOutcome(async () => (token = acquireConnectionSwitchState()));
  const summary = await finish(probe.runContentPlaneProbe(MANUAL));
  releaseConnectionSwitchState(token);
  // The suppressed fields are laid over a finished summary. Total and results are emptied, while
  // videoTotal still shows the seven sites that were counted.
  expect(summary).toMatchObject({ total: 0, results: [], videoTotal: 7, stale: true, switchSuppressed: true });
  expect(events()).toEqual([]);
});

// Stale runs are still recorded and still send their event; only the flag differs. The clock jump
// of 31 seconds is below the limit of 45 on its own, and the wait for the stalled player request
// has to supply the rest.
test.each([
  ['left the screen', () => (['background', 'active'] as const).forEach((state) => changeAppState(state))],
  ['was held up', () => jest.setSystemTime(Date.now() + 31_000)],
])('a run during which the app %s is recorded as stale', async (_, disturb) => {
  service.faults.set(playerApi.url, { transport: 'stall' });
  const run = probe.probeContentPlane(MANUAL);
  disturb();
  await finish(run);
  expect(lines('summary')).toMatchObject([['info', expect.anything(), { stale: true, fail: 1 }]]);
  expect(events()).toHaveLength(1);
});

// Five runs: without the native method, then with a rendered frame, no outcome, a rejection and a
// promise that never settles. Once a frame was seen the answer stays true.
test("the native player's first frame holds for later runs", async () => {
  const told = jest.spyOn(vedo(), 'recordRenderOutcome');
  const outcome = jest.fn().mockResolvedValueOnce({ has_outcome: true, first_frame_rendered: true });
  outcome.mockResolvedValueOnce({ has_outcome: false }).mockRejectedValueOnce(new Error('gone'));
  outcome.mockReturnValueOnce(new Promise(() => undefined));
  const firstFrame = async () => (await finish(probe.runContentPlaneProbe(MANUAL))).first_frame_rendered_any;

  expect(await firstFrame()).toBeNull();
  playRenderOutcome(outcome);
  for (let run = 0; run < 4; run += 1) expect(await firstFrame()).toBe(true);
  // Only three calls for five runs: the rejection and the unanswered question pass nothing on to
  // the engine.
  expect(told.mock.calls).toEqual([[null, 'dependency_missing'], [true, 'rendered'], [true, 'engine_not_started']]);
});

// The fault hits only the playback requests. The marker depends on the flag in the arguments; the
// healthy run above, without it, fires none.
test.each([
  ['probe_login_required', { delayMs: 0 }],
  ['probe_timeout', { transport: 'stall' }],
  ['probe_other', { transport: 'dns' }],
] as const)('the route experiment reports %s', async (outcome, fault) => {
  service.faults.set('/videoplayback', fault);
  await finish(probe.runContentPlaneProbe({ ...MANUAL, vlessFbGoogleVideoRouteExperiment: true }));
  expect(markers(ROUTE_EXPERIMENT)).toMatchObject([{ outcome, attempt_count: 4 }]);
});

// The marker needs both a known exit and a leaf count of zero. One leaf is enough to silence it,
// and so is knowledge older than two minutes.
test.each([
  { leaves: 0, ageMs: 0, fired: 1 },
  { leaves: 1, ageMs: 0, fired: 0 },
  { leaves: 0, ageMs: 120_001, fired: 0 },
])('a data-centre exit without another egress is told while that is known: %j', async ({ leaves, ageMs, fired }) => {
  recordExitSnapshot({ exitIp: '13.250.1.1' });
  receiveNativeFireMarker('sprint28-w4-materializer-built-android', { total_leaves: leaves });
  await pass(ageMs);
  await finish(probe.runContentPlaneProbe(MANUAL));
  expect(markers('no-clean-egress-available')).toHaveLength(fired);
});

// Samples are due 5 and 10 seconds after the start. The delay applies once, so the first takes
// 1000 ms and is over by second 7, when the stall is set. The second receives nothing and is cut
// at 2000 ms, before the cancel at second 14. The minute after that must add no third.
test('the samples of a fresh tunnel come on time until they are cancelled', async () => {
  service.faults.set(SPEED_TEST_HOST, { delayMs: 1000, times: 1 });
  const { cancel } = startG5FirstConnectThroughputWindow(NODE);
  await pass(7000);
  service.faults.set(SPEED_TEST_HOST, { flow: 'stalled' });
  await pass(7000);
  cancel();
  await pass(60_000);
  expect(markers('sprint31-first-connect-throughput-window')).toMatchObject([
    { time_since_connect_ms: 5000, cold_start: true, window_ms: 1000 },
    { time_since_connect_ms: 10_000, cold_start: false, window_ms: 2000, bytes_received: 0 },
  ]);
});

// Uses the app's shared probe instead of the one made for each test, because the report reaches
// its probe through the joined services.
test('a manual report holds a fresh summary and preflight, and no signature', async () => {
  joinServices();
  await finish(probeContentPlane(MANUAL));
  // Set after the first run, so a pass count of 8 in the report proves that it measured again and
  // did not reuse the earlier result.
  service.faults.set(forum.url, { transport: 'reset' });
  await finish(reportLogs('manual'));

  expect(markers('sprint30-manual-report-timing')).toMatchObject([
    { probe_completed: true, preflight_completed: true, segment_present: true },
  ]);
  const report = JSON.stringify(service.state.reports.logReports.at(-1)?.report);
  expect(report).toMatch(/\[ContentPlaneProbe\] summary[^}]*pass\W+8/);
  expect(report).toContain('[PreflightDiagnostic] phase=post-vpn | dns_cf_doh:ok');

  const signatures = service.received('/videoplayback').flatMap(({ query }) => query.getAll('sig'));
  // Without at least one signature the search below would succeed on an empty list and prove
  // nothing.
  expect(signatures.length).toBeGreaterThan(0);
  const everything = report + JSON.stringify(written.mock.calls);
  expect(signatures.filter((signature) => everything.includes(signature))).toEqual([]);
});
