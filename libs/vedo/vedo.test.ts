/*
 * Drives whole `VEdo` sessions against a simulated engine under fake timers, so that deadlines,
 * lost answers and overlapping calls can be played out exactly. A test starts an engine, scripts
 * how chosen native calls go, with `playNext` for the coming calls or `play` for all that follow,
 * and then checks status, outcomes and logs. `load` and `connect` bring a session to a known
 * state, and `settled` moves the clock while a call is pending. The logger and the upload are
 * mocked, which makes their calls countable.
 */
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { newPhone, startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { openMemberTunnel } from '@/utils/member-connection/open';
import { sleep } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { getExitSnapshot, recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { provideEngine, type OpenOrigin } from '@/utils/tunnel/engine';
import { runTunnelOp, safeStopVpn, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';
import { VEdo } from '.';

// Jest lifts these mocks above the imports, so the session code gets them as well as this test.
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => undefined) }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

/**
 * Two protocols and one tier with node id 7. The tests rely on this shape: they expect a pool size
 * of 4 and a main-pool tag count of 3 from it, and the tier's leg appears as 'hy2-ge-7'.
 */
const NODE = {
  lineIP: '203.0.113.7',
  port: 443,
  token: 'vt_ticket',
  nodeType: 'sk6',
  vlessWorkers: [],
  overridePreferredIPs: [],
  connectionMode: null,
  nodeConfigJson: JSON.stringify({
    protocols: [
      { type: 'trojan', tag: 'trojan', port: 443, password: 'p', sni: 'node.example' },
      { type: 'vless-reality', tag: 'vless-reality', port: 443, uuid: 'u', public_key: 'k' },
    ],
    urltestConfig: { toleranceMs: 50 },
    googleEgressTiers: { schemaVersion: 1, tiers: [{ kind: 'hysteria2', nodeId: 7 }] },
  }),
};

/** Lets the engine work for a while, and gives what came of it. */
async function settled<T>(work: Promise<T>, passMs = 2_000): Promise<T> {
  // Marks a rejection as handled while the clock moves; without it, work that fails before the
  // caller awaits it would count as an unhandled rejection. The original promise is still
  // returned, so the caller sees the failure.
  work.catch(() => undefined);
  // The async variant lets promise callbacks run between timers, which work that alternates
  // between awaiting and sleeping needs.
  await jest.advanceTimersByTimeAsync(passMs);
  return work;
}

/**
 * Takes a session to the point where just the open is missing. Tests that script a failing
 * `boxOpen` start from here, so that the script meets their own open.
 */
async function load(vedo: VEdo): Promise<void> {
  await vedo.initialize();
  await vedo.setProfile(await vedo.buildNodeProfile(NODE), { nodeName: '香港 01' });
}

async function connect(vedo: VEdo): Promise<void> {
  await load(vedo);
  await settled(vedo.open({ origin: 'first_connect' }));
}

beforeEach(() => {
  // Faking the timers also fakes `Date`, so elapsed times come out exact. Clearing the mocks drops
  // their recorded calls but keeps the implementations given above.
  jest.useFakeTimers({ now: 1_700_000_000_000 });
  jest.clearAllMocks();
});
afterEach(() => jest.useRealTimers());

test('a whole session', async () => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  const onStatus = jest.fn();
  const [onLine, onDenied, onStale] = [jest.fn(), jest.fn(), jest.fn()];
  vedo.setStatusCallback(onStatus);
  vedo.setMemberRtLineHandler(onLine, () => false);
  vedo.setMemberAuthzDeniedHandler(onDenied);
  vedo.setMemberStaleTicketHandler(onStale);

  await connect(vedo);
  await vedo.statusClientConnect();
  expect(engine.state()).toMatchObject({ isInitialized: true, loaded: { nodeName: '香港 01' } });
  expect(await vedo.getStatus()).toBe('connected');
  // Three seconds bring three status events, one a second. The two seconds spent inside `connect`
  // add none, because the events begin with `statusClientConnect`.
  await jest.advanceTimersByTimeAsync(3_000);
  expect(vedo.getLatestThroughput()).toMatchObject({ downlinkTotal: expect.any(Number), splitEpoch: 1 });
  expect(onStatus).toHaveBeenCalledTimes(3);

  // The denied event expected below carries node id 12, which comes from this snapshot and not
  // from the log line.
  recordExitSnapshot({ nodeId: 12 });
  engine.testLegs({ trojan: 20 });
  engine.log(engine.lines.denied(5));
  engine.log(engine.lines.ticketExpired(6));
  engine.log(engine.lines.dial(7, 'hysteria2', 'hy2-ge-7'));
  expect([vedo.getUrltestPoolSize(), vedo.getMainPoolUrltestTagCount()]).toEqual([4, 3]);
  expect([vedo.getSelectedSubOutboundRaw(), vedo.getMostRecentGeDialLeg()]).toEqual(['hy2-ge-7', 'hy2-ge-7']);
  expect(onDenied).toHaveBeenCalledWith(expect.objectContaining({ nodeId: 12, kind: 'denied', source: 'connection' }));
  expect(onLine).toHaveBeenCalledWith(expect.stringContaining('entitlement denied'));
  expect(onStale).toHaveBeenCalledTimes(1);
  expect(logApp).toHaveBeenCalledWith('info', expect.stringMatching(/^\[singbox\] LogEntry\{Level:2,.*denied,\}$/));

  expect(await settled(vedo.close('user'))).toBe('clean');
  expect(await vedo.getStatus()).toBe('disconnected');
  // The close has dropped what was learned from the engine: the pool is empty, and its age reads
  // -1 instead of a number of milliseconds.
  expect([vedo.getUrltestPoolSize(), vedo.getPoolMutatedAgeMs()]).toEqual([0, -1]);
  expect([vedo.getSelectedSubOutboundRaw(), vedo.getLatestThroughput(), getExitSnapshot()]).toEqual([null, null, null]);
});

test('the flow marker tells what the probes saw through this tunnel, and nothing of the one before', async () => {
  startSimulatedEngine();
  const vedo = new VEdo();
  await connect(vedo);
  vedo.recordAxisASignedVideoOk();
  vedo.recordAxisASignedVideoOk();
  vedo.recordRenderOutcome(true, 'rendered');
  vedo.fireFlowSnapshotForManualReport();
  // The markers before and after this close must differ: the first counts two signed videos and a
  // rendered frame, the second is back to 0 and null.
  await settled(vedo.close());
  vedo.fireFlowSnapshotForManualReport();
  const told = jest.mocked(logApp).mock.calls.filter(([, text]) => text.includes('vpn-flow-accounting'));
  // Matching an array also checks its length, so exactly two markers were fired and the close
  // added none of its own.
  expect(told.map(([, , data]) => data)).toMatchObject([
    { ctx: { signed_video_ok_count: 2, first_frame_rendered: true, render_null_reason: 'rendered' } },
    { ctx: { signed_video_ok_count: 0, first_frame_rendered: null, render_null_reason: null } },
  ]);
});

test("what belongs to a tunnel ends with the system's stop, and late word of an older one ends nothing", async () => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  await connect(vedo);
  const scope = getVpnProbeScope();
  // The word of a stop arrives while the engine still answers 'connected', as it would for an
  // older tunnel when the next is already up. `noteStopped` asks for the status, finds it up and
  // drops nothing.
  engine.emit('VPNLifecycle', { event: 'vpn_stopped' });
  await settled(Promise.resolve());
  expect([isVpnProbeScopeActive(scope), vedo.getUrltestPoolSize()]).toEqual([true, 4]);

  recordExitSnapshot({ exitIp: '203.0.113.7' });
  // This time the tunnel really ends, so the status is no longer up and the same kind of word ends
  // the probe scope, the pool and the exit snapshot.
  engine.stopTunnel('revoked');
  // Advancing by 0 runs the pending promise steps, including the status question, without letting
  // time pass.
  await jest.advanceTimersByTimeAsync(0);
  expect([isVpnProbeScopeActive(scope), vedo.getUrltestPoolSize(), getExitSnapshot()]).toEqual([false, 0, null]);
});

test('a restarted app finds the tunnel that is still up', async () => {
  const phone = newPhone();
  startSimulatedEngine(phone);
  await connect(new VEdo());

  // A second engine on the same phone stands for a new app process: the tunnel is still up, while
  // the library and the session start uninitialised.
  const engine = startSimulatedEngine(phone);
  const vedo = new VEdo();
  expect([await vedo.getStatus(), vedo.isInitialized(), engine.state().isInitialized]).toEqual(['connected', false, false]);
  await vedo.statusClientConnect();
  // This session never loaded a profile, so the pool size of 4 below has to come from what the
  // running engine tells.
  engine.testLegs();
  await jest.advanceTimersByTimeAsync(1_000);
  expect(vedo.getUrltestPoolSize()).toBe(4);
  expect(vedo.getLatestThroughput()?.downlinkTotal).toBeGreaterThan(0);
  // The flag spares the network reset just for a stop that found nothing. Here the stage is
  // 'clean', so the reset still runs.
  expect(await settled(vedo.close('vpn63_orphan_reap', { skipNetworkResetWhenNoop: true }))).toBe('clean');
  expect(await vedo.getStatus()).toBe('disconnected');
});

test.each([
  ...['config_empty', 'default_outbound_not_found', 'libbox_quic_not_included', 'sing_box_parse_config_error'],
  ...['sing_box_dial_error', 'node_fetch_blocked', 'vpn_status_intent_null', 'system_always_on_conflict'],
  ...['foreground_restricted', 'harmonyos_selfstart_required', 'xiaomi_selfstart_required'],
  ...['coloros_selfstart_required', 'funtouchos_selfstart_required'],
  ...['vpn_consent_check_failed', 'vpn_service_start_failed', 'vpn_service_start_timeout'],
])('an engine that refuses with %s says so, and the next open works', async (errorReason) => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  const refused = { nativeReason: { errorReason, deviceClass: 'simulated', sdkInt: 34 } };
  await load(vedo);
  // Each script covers one call, so the load and the first open fail with the reason while the
  // second open goes through.
  engine.playNext('setProfile', { fails: errorReason });
  engine.playNext('boxOpen', { fails: errorReason });
  await expect(vedo.setProfile('{}', { nodeName: 'node' })).rejects.toMatchObject(refused);
  await expect(settled(vedo.open())).rejects.toMatchObject(refused);
  await settled(vedo.open());
  expect(await vedo.getStatus()).toBe('connected');
});

test('opens that fail in a row upload one report, and none when their caller sends his own', async () => {
  // Moves the clock far past the start time that the other tests share, so that a report claimed
  // by an earlier test lies long ago.
  jest.setSystemTime(1_800_000_000_000);
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  await load(vedo);
  engine.play('boxOpen', { fails: 'sing_box_dial_error' });
  const fail = (isReported: boolean) => expect(settled(vedo.open({ isReported }))).rejects.toThrow();
  // With `isReported` set, `noteFailure` returns before it claims anything, which leaves the claim
  // free for the failures that follow.
  await fail(true);
  expect(reportLogs).not.toHaveBeenCalled();
  // Four failures, two seconds apart, yield one upload: the first claims it and the other three
  // are refused.
  for (let times = 0; times < 4; times++) await fail(false);
  expect(jest.mocked(reportLogs).mock.calls).toMatchObject([['auto', { vpnStatus: 'connect_failed' }]]);
});

test('each fresh tunnel is checked, and a close ends its check', async () => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  const reports: object[] = [];
  vedo.setTunTcpSelfcheckListener({}, (report) => reports.push(report));
  await connect(vedo);
  await settled(vedo.close());
  // One entry for each of the next five tunnels. The sixth needs none, because it is closed before
  // its check can finish.
  engine.connections('broken', 'broken', 'unknown', 'slow', 'ok');
  // How long each tunnel stays up. The slow check needs 7_500 ms and fits into 8 seconds, the
  // quick one needs 3_040 ms and fits into 4, and the last tunnel is closed after 1 second, which
  // aborts its check.
  for (const upForMs of [21_000, 21_000, 21_000, 8_000, 4_000, 1_000]) {
    await settled(vedo.open({ origin: 'self_heal' }), upForMs);
    await settled(vedo.close());
  }
  // One report for each open, in order: the `connect` above has `openSeq` 1 and the six opens of
  // the loop run from 2 to 7.
  expect(reports).toMatchObject([
    { verdict: 'unknown', unavailable: true, origin: 'first_connect', openSeq: 1 },
    { verdict: 'broken', origin: 'self_heal', openSeq: 2 },
    { verdict: 'broken' },
    { verdict: 'unknown', unavailable: false, aborted: false },
    { verdict: 'ok', totalMs: 7_500 },
    { verdict: 'ok', totalMs: 3_040 },
    { verdict: 'unknown', aborted: true, openSeq: 7 },
  ]);
});

test('an error that quotes the profile gives none of it away', async () => {
  const engine = startSimulatedEngine();
  engine.play('setProfile', { fails: { message: 'decode config: {"token":"vt_secret","outbounds":[]}' } });
  const loading = new VEdo().setProfile('{"token":"vt_secret"}', { nodeName: 'node' });
  // The anchors matter: the braces must hold nothing but the ellipsis, and no rest of the profile
  // may follow them.
  await expect(loading).rejects.toThrow(/^decode config: \{…\}$/);
  // Searches the arguments of every log call, since the secret could leak through the log as well
  // as through the error.
  expect(JSON.stringify(jest.mocked(logApp).mock.calls)).not.toContain('vt_secret');
});

describe('consent', () => {
  test('a refused one ends the start, and the member is asked again only on the next tap', async () => {
    const engine = startSimulatedEngine();
    // Three answers serve four starts. The second start is suppressed and uses none; had it asked,
    // it would have taken the second denial, and the third start would have been granted instead
    // of refused.
    engine.consent('denied', 'denied', 'granted');
    const vedo = new VEdo();
    await expect(vedo.initialize()).rejects.toMatchObject({
      message: 'cannot get vpn permission, aborted (failure_type=vpn_permission_denied)',
      vpnConsentFailureType: 'vpn_permission_denied',
    });
    await expect(vedo.initialize()).rejects.toThrow('suppressed_in_foreground');
    // Stands for a new tap by the member, which lifts the suppression for one more question.
    vedo.beginVpnConsentManualAttempt();
    await expect(vedo.initialize()).rejects.toThrow('vpn_permission_denied');
    vedo.beginVpnConsentManualAttempt();
    await vedo.initialize();
    expect(vedo.isInitialized()).toBe(true);
  });

  test.each(['vpn_consent_required', 'vpn_permission_required', 'vpn_permission_denied'])(
    'an open that fails with %s asks once, and is tried again when the member agrees',
    async (errorReason) => {
      const engine = startSimulatedEngine();
      const vedo = new VEdo();
      await load(vedo);
      // Scripts three calls in order: the first open fails, its retry works, and the open after
      // the close fails again.
      engine.playNext('boxOpen', { fails: errorReason }, {}, { fails: errorReason });
      engine.consent('granted');
      await settled(vedo.open());
      expect(await vedo.getStatus()).toBe('connected');

      await settled(vedo.close());
      engine.consent('denied');
      // When consent is refused there is no retry, and the caller gets the failure of the open
      // itself, with the engine's reason intact.
      await expect(settled(vedo.open())).rejects.toMatchObject({ nativeReason: { errorReason } });
      // Consent failures bypass `noteFailure`, so none of them leads to an upload, although these
      // opens were not marked as reported.
      expect(reportLogs).not.toHaveBeenCalled();
    },
  );

  /** The system's dialog takes the app out of the front. */
  async function readDialog(ms: number): Promise<void> {
    changeAppState('background');
    await jest.advanceTimersByTimeAsync(ms);
    changeAppState('active');
  }

  test('a member may read the dialog for as long as he likes', async () => {
    const engine = startSimulatedEngine();
    engine.playNext('requireVpnPermissionWithOutcome', { delayMs: 600_000 });
    const asking = new VEdo().initialize();
    // Half a second before the dialog and 599_500 ms within it add up to the 600_000 ms that the
    // answer takes. The start must survive all of it, as the app is away from the front.
    await jest.advanceTimersByTimeAsync(500);
    await readDialog(599_500);
    await asking;
  });

  test.each([
    ['some seconds after his return', () => readDialog(90_000), 5_000],
    ['after a minute without a dialog', async () => undefined, 60_000],
  ])('an answer that is lost is given up %s, and counts if it comes after all', async (_, meanwhile, waitMs) => {
    const engine = startSimulatedEngine();
    engine.playNext('requireVpnPermissionWithOutcome', { delayMs: 200_000 });
    const vedo = new VEdo();
    const asking = vedo.initialize();
    // The expectation is attached before the clock moves, so the rejection finds a handler at the
    // moment it happens.
    const failing = expect(asking).rejects.toThrow('failure_type=consent_error');
    // Lets the start get as far as the native question, so that the dialog opens after it has been
    // asked.
    await jest.advanceTimersByTimeAsync(0);
    await meanwhile();
    await jest.advanceTimersByTimeAsync(waitMs);
    await failing;
    // A single pending timer means that the session has cleared its own when it gave up.
    expect(jest.getTimerCount()).toBe(1); // The engine's own.
    await jest.advanceTimersByTimeAsync(200_000);
    // From here on, asking again would fail. The start below can succeed only because the late
    // answer was kept.
    engine.play('requireVpnPermissionWithOutcome', { fails: 'not to be asked again' });
    await vedo.initialize();
  });

  test('in the background it waits for the return of the app', async () => {
    startSimulatedEngine();
    const vedo = new VEdo();
    changeAppState('background');
    // The question is put off, not refused: the result says so, and the origin 'reconnect' turns
    // up in the log once the app is back.
    expect(await vedo.requestVpnConsent('reconnect')).toMatchObject({ granted: false, deferredFromBackground: true });
    changeAppState('active');
    vedo.handleVpnConsentAppStateChange('active');
    await jest.advanceTimersByTimeAsync(0);
    expect(logApp).toHaveBeenCalledWith('info', '[VEdo] VPN consent', expect.objectContaining({ origin: 'reconnect' }));
    await vedo.initialize();
  });

  test('a library that fails is tried again', async () => {
    const engine = startSimulatedEngine();
    engine.playNext('libInitialize', { fails: 'broken' });
    const vedo = new VEdo();
    await expect(vedo.initialize()).rejects.toThrow('VEdo Android初始化失败');
    // The failed attempt must not be remembered, and two starts at the same time must both
    // succeed.
    await Promise.all([vedo.initialize(), vedo.initialize()]);
    expect(vedo.isInitialized()).toBe(true);
  });
});

test('a build, load or open that never settles ends, and leaves an engine that can be closed', async () => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  await load(vedo);
  engine.playNext('buildEngineProfile', { neverSettles: true });
  await expect(settled(vedo.buildNodeProfile(NODE), 61_000)).rejects.toThrow('profile build exceeded');
  engine.playNext('setProfile', { neverSettles: true });
  await expect(settled(vedo.setProfile('{}', { nodeName: '香港' }), 61_000)).rejects.toThrow('profile load exceeded');
  // The tunnel comes up but the call never answers, so the guard gets no signal to close it. The
  // explicit close has to end it, and 'clean' instead of 'already_down' shows that there was a
  // tunnel to end.
  engine.playNext('boxOpen', { neverSettles: true, works: true });
  await expect(settled(vedo.open(), 61_000)).rejects.toMatchObject({
    nativeReason: { errorReason: 'vpn_service_start_timeout' },
  });
  expect(await settled(vedo.close('open_rollback'))).toBe('clean');
  expect(await vedo.getStatus()).toBe('disconnected');
});

describe('an open that the engine finishes after the app gave it up', () => {
  const reopen = (vedo: VEdo) => settled(vedo.open());
  // After this close nothing is wanted any more, so the old open finds no newer one to leave its
  // tunnel to.
  const reopenAndClose = (vedo: VEdo) => reopen(vedo).then(() => settled(vedo.close()));
  test.each<[string, (vedo: VEdo) => Promise<unknown>, string]>([
    ['is closed', async () => undefined, 'disconnected'],
    ['is left to a newer open', reopen, 'connected'],
    ['is closed when the newer tunnel has ended', reopenAndClose, 'disconnected'],
    [
      'is left to a newer road that has the lock and has yet to open',
      async (vedo) => void runTunnelOp('open', () => sleep(9_400).then(() => vedo.open()), { waitMs: 0 }),
      'connected',
    ],
  ])('%s', async (_, meanwhile, status) => {
    const engine = startSimulatedEngine();
    const vedo = new VEdo();
    await load(vedo);
    // The app gives up within 61 seconds and the engine finishes at 70. In the last case the lock
    // is taken at 61 seconds and the new open begins at about 70.4, so the guard sees a stray
    // tunnel, waits for the lock, checks again and finds the newer open wanted.
    engine.playNext('boxOpen', { delayMs: 70_000 });
    await expect(settled(vedo.open(), 61_000)).rejects.toThrow('VPN start exceeded');
    await meanwhile(vedo);
    // Carries the clock past the 70 seconds, with room for the guard to get the lock and close.
    await jest.advanceTimersByTimeAsync(15_000);
    expect(await vedo.getStatus()).toBe(status);
  });

  test('is left alone when it began after a close that answers late', async () => {
    startSimulatedEngine();
    const vedo = new VEdo();
    await connect(vedo);
    const close = native.box?.boxClose;
    const answerLate = async () => {
      const answer = await close?.();
      await sleep(1_000);
      return answer;
    };
    // Swaps the method on the box in use. The original was taken out beforehand, so the
    // replacement does not call itself.
    Object.assign(native.box ?? {}, { boxClose: answerLate });
    const closing = vedo.close('rotation');
    // The answer of the close is held back for at least 1_000 ms, so the open begins while the
    // close is pending. `beginClose` remembered the earlier open, and therefore the late answer
    // does not end the newer one.
    await jest.advanceTimersByTimeAsync(900);
    const opening = vedo.open();
    await settled(Promise.all([closing, opening]), 5_000);
    expect(await vedo.getStatus()).toBe('connected');
  });

  test('is closed when a rollback came before it, also within the deadline', async () => {
    const engine = startSimulatedEngine();
    const vedo = new VEdo();
    await load(vedo);
    // 60_200 ms is still within the deadline of the open, so the open itself succeeds. The close
    // at 60_000 ms has already dropped it as wanted, and the tunnel that comes up 200 ms later is
    // closed as a stray.
    engine.playNext('boxOpen', { delayMs: 60_200 });
    const opening = vedo.open();
    await jest.advanceTimersByTimeAsync(60_000);
    await vedo.close('member_ticket_refresh_rollback');
    await settled(opening);
    // One open on the engine's side proves that the tunnel did come up and was taken down, not
    // that it never started.
    expect([engine.state().opens, await vedo.getStatus()]).toEqual([1, 'disconnected']);
  });
});

describe('a stop that leaves the tunnel up', () => {
  const left = { onDemandDisabled: false, finalStatus: 'connected' };
  test.each([
    ['a failed stage', { answer: { stage: 'fail_closed', ...left } }, { stage: 'fail_closed' }],
    ['on-demand left on', { answer: { stage: 'clean', ...left } }, { stage: 'clean', onDemandDisabled: false }],
    ['an unknown stage', { answer: { stage: 'odd' } }, { stage: 'fail_closed', finalStatus: 'unknown' }],
    ['a failure', { fails: 'x' }, { stage: 'timeout' }],
    ['no end', { neverSettles: true }, { stage: 'timeout', elapsedMs: 9_500 }],
  ])('%s is told, and what is known of the tunnel stays', async (_, play, outcome) => {
    const engine = startSimulatedEngine();
    const vedo = new VEdo();
    await connect(vedo);
    // Given twice, once for `closeWithOutcome` and once for the `close` after it, which must throw
    // on the same answer.
    engine.playNext('boxClose', play, play);
    expect(await settled(vedo.closeWithOutcome(), 9_500)).toMatchObject(outcome);
    await expect(settled(vedo.close(), 9_500)).rejects.toThrow();
    // The pool still has its 4 entries because neither stop ran the function that forgets the
    // tunnel.
    expect([await vedo.getStatus(), vedo.getUrltestPoolSize()]).toEqual(['connected', 4]);
  });

  test('a sign-out learns of it even when the engine calls the stop clean', async () => {
    const engine = startSimulatedEngine();
    const vedo = new VEdo();
    provideEngine(vedo);
    await connect(vedo);
    // The scripted answer replaces the real stop, and without `onDemandDisabled` it passes
    // `isDown`. What gives it away is the status, which `safeStopVpn` reports as still
    // 'connected'.
    engine.playNext('boxClose', { answer: { stage: 'clean' } });
    const stop = () => settled(safeStopVpn('logout', 'terminal_down'));
    expect(await stop()).toMatchObject({ ok: false, finalStatus: 'connected' });
    expect(await stop()).toMatchObject({ ok: true });
  });
});

test('a slow stop counts, however long the network stack takes afterwards', async () => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  provideEngine(vedo);
  await connect(vedo);
  // The stop uses 9_000 of the 9_500 ms, which leaves the reset 500 ms. It never settles, so it is
  // given up at 9_500 and the outcome still counts as down.
  engine.playNext('boxClose', { delayMs: 9_000 });
  engine.play('resetNetworkStack', { neverSettles: true });
  expect(await settled(safeStopVpn('logout', 'terminal_down'), 10_000)).toMatchObject({ ok: true });
});

describe('opens and closes that overlap', () => {
  let vedo: VEdo;
  let profile: string;
  let engine: ReturnType<typeof startSimulatedEngine>;
  // Runs after the outer `beforeEach`, so the fake timers are already in place when the engine
  // starts.
  beforeEach(async () => {
    engine = startSimulatedEngine();
    vedo = new VEdo();
    provideEngine(vedo);
    await vedo.initialize();
    profile = await vedo.buildNodeProfile(NODE);
  });

  /** Whoever opens goes on wanting the tunnel: only the lock knows of the close. */
  const lockedOpen = (origin: OpenOrigin) =>
    openMemberTunnel({ profile, nodeName: 'node' }, { origin, reapTag: 'cancelled_post_open' }, () => true);
  // Waits for the tunnel lock for a limited time only, and what happens after that is the subject
  // of the second test below.
  const terminalClose = () =>
    runTunnelOp('close_terminal', () => safeStopVpn('logout', 'terminal_down'), { waitMs: TUNNEL_CLOSE_WAIT_MS });

  test('two opens and a terminal close leave no tunnel, and one at a time has the engine', async () => {
    const entered = jest.spyOn(native.box as { boxOpen: () => Promise<unknown> }, 'boxOpen');
    const work = Promise.all([lockedOpen('first_connect'), lockedOpen('net_reconnect'), terminalClose()]);
    await jest.advanceTimersByTimeAsync(100);
    // The spy passes calls through. After 100 ms the engine has seen one open, as the second is
    // held back by the lock.
    expect(entered).toHaveBeenCalledTimes(1);
    expect(await settled(work, 5_000)).toEqual(['cancelled', 'cancelled', expect.objectContaining({ ok: true })]);
    // Both counters stand at 2: the cancelled opens each loaded and opened in turn, and their
    // tunnels were ended afterwards.
    expect(vedo.getTunTcpSelfcheckSeqs()).toEqual({ openSeq: 2, loadSeq: 2 });
    expect(await vedo.getStatus()).toBe('disconnected');
  });

  test('a terminal close that gave up waiting for a slow open still has its tunnel taken down', async () => {
    engine.playNext('boxOpen', { delayMs: 15_000 });
    const opening = lockedOpen('first_connect');
    // The open needs 15 seconds, so the close stops waiting for the lock and finds nothing up yet,
    // which is why it counts as 'already_down'. When the tunnel arrives 4 seconds later, the
    // opener itself has to take it down.
    expect(await settled(terminalClose(), 11_000)).toMatchObject({ ok: true, nativeOutcome: { stage: 'already_down' } });
    expect(await settled(opening, 5_000)).toBe('cancelled');
    expect(engine.state().opens).toBe(1);
    expect(await vedo.getStatus()).toBe('disconnected');
  });
});

test.each([
  [{}, 'ok'],
  [{ answer: 'yes' }, 'failed'],
  [{ fails: 'vpn_service_start_failed' }, 'failed'],
  [{ delayMs: 8_001 }, 'timed_out'],
  [{ missing: true }, 'unavailable'],
])('a repair that goes %j is "%s"', async (play, outcome) => {
  const engine = startSimulatedEngine();
  const vedo = new VEdo();
  await connect(vedo);
  engine.play('requestTunnelRepair', play);
  // The clock moves exactly to the repair deadline, so an answer due at 8_001 ms misses it by one
  // millisecond and is told as 'timed_out'.
  expect(await settled(vedo.requestTunnelRepair('L0'), 8_000)).toBe(outcome);
});
