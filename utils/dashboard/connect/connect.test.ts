/*
 * Drives the dashboard from a member's tap to an open tunnel and back, against a scripted engine,
 * service and network. The tests cover the plain road, the message and clean state after each kind
 * of failure, waiting times set by the service, and sign-outs or stops that cross a running
 * connect. The clock is fake: an action is started first, then pass moves the time, and its
 * promise is awaited with or after that, since awaiting it alone could hang.
 */
import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import { changeNetwork } from '@/tests/platform/network-state';
import { secrets } from '@/tests/platform/secure-store';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE as TICKET } from '@/tools/service/tickets';
import { getApiRouteVpnUp } from '@/utils/backend/fetch';
import { tokenManager } from '@/utils/credentials/token-manager';
import { reportLogs } from '@/utils/logs/report';
import { vedo } from '@/utils/tunnel/engine';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { createDashboard } from '..';

let screen: OpenDashboard;

// The first seconds let the opening of the screen settle, and its toasts are dropped so that a
// test sees just its own.
beforeEach(async () => {
  jest.useFakeTimers();
  screen = await openDashboard();
  await pass(4_500);
  screen.toasts.length = 0;
});
// The screen closes while the fake clock is still in place, since its timers belong to that clock.
// The close function is looked up at this moment, so a test may put another in its place.
afterEach(() => {
  screen.close();
  jest.useRealTimers();
});

/** Nothing is left of an attempt that came to nothing, and the member may try again. */
function expectAtRest() {
  // Asks the engine as well as the store, as the screen could show a rest that the tunnel does not
  // share.
  expect(screen.engine.state().status).toBe('disconnected');
  expect(screen.store.get()).toMatchObject({
    isVpnConnected: false,
    running: null,
    memberConnectedNodeId: null,
    effectiveRoutingMode: null,
  });
}

test('a member connects by the smart choice, sees the traffic, and disconnects', async () => {
  const { actions, store, engine, service } = screen;
  const latencyOf = (latency: number) => ({ latency, measuring: false });
  // Node 109 has the lowest latency and is still not the expected choice, so latency alone does
  // not decide. Between the other two, 103 with 35 wins over 101 with 90.
  const raw = { 101: latencyOf(90), 103: latencyOf(35), 109: latencyOf(1) };
  screen.hear({ latencies: { ...screen.inputs.get().latencies, getRawLatencySnapshot: () => raw } });

  // Two taps in a row must make one connection; the single ticket request below proves it.
  actions.connect.handleKeloConnect();
  actions.connect.handleKeloConnect();
  await pass(1_000);
  expect(store.get()).toMatchObject({ isVpnConnected: true, running: null, memberConnectedNodeId: 103 });
  expect(engine.state()).toMatchObject({ status: 'connected', running: { nodeName: '日本 01' } });
  expect(service.requests.filter((request) => request === TICKET)).toHaveLength(1);
  await pass(5_000);
  const { connectedSeconds, trafficTotals, effectiveRoutingMode } = store.get();
  expect([connectedSeconds, trafficTotals.downlinkTotal > 0, effectiveRoutingMode]).toEqual([5, true, 'global']);

  void actions.close.handleUserDisconnect();
  // Read before any time passes: the close has to show at once, or a second tap would find the
  // button free.
  expect(store.get().running).toBe('close');
  await pass(1_000);
  expectAtRest();
  expect(store.get()).toMatchObject({ running: null, connectedSeconds: 0, trafficTotals: { downlinkTotal: 0 } });
  // The service must have let go of the device too, not just the phone of its tunnel.
  expect(service.state.tickets.connections()).toEqual([]);
  expect(screen.toasts).toEqual([]);
});

test('a picked node is connected to', async () => {
  const { actions, store } = screen;
  actions.switch.handleKeloSelectNode(104);
  actions.connect.handleKeloConnect();
  await pass(1_000);
  expect(store.get()).toMatchObject({ memberConnectedNodeId: 104, choice: { nodeId: 104, by: 'member' } });
});

test('a node that is picked while a connect runs is gone on to', async () => {
  const { actions, store, engine } = screen;
  // The open takes a second and the pick comes halfway, so the first tunnel still comes up and a
  // second open leads to node 104.
  engine.playNext('boxOpen', { delayMs: 1_000 });
  actions.connect.handleKeloConnect();
  await pass(500);
  actions.switch.handleKeloSelectNode(104);
  await pass(5_000);
  expect(engine.state()).toMatchObject({ opens: 2, running: { nodeName: '日本 02' } });
  expect(store.get()).toMatchObject({ memberConnectedNodeId: 104, choice: { nodeId: 104, by: 'member' } });
});

/**
 * The general message, for the four cases below in which the member can do nothing particular
 * about the cause.
 */
const FAILED = '会员连接失败，请稍后重试';
const ASK_FOR_CONSENT = '连接需要您的授权：请再点一次连接，并在系统弹窗中选择“允许”';

// Each row names the trouble, causes it, and gives the one toast that the member should read.
test.each<[string, () => unknown, string]>([
  ['the service refuses', () => refuse(TICKET, { refuse: 'NOT_FOUND' }), FAILED],
  ['the service cannot be reached', () => refuse('/api/*', { transport: 'refused' }), FAILED],
  ['the phone has no network', goOffline, '网络异常，请检查网络后重试'],
  [
    'too many devices are connected',
    () => refuse(TICKET, { refuse: 'CONCURRENT_CONNECTION_LIMIT' }),
    '同时在线的设备已达上限，请先断开其他设备后再连接',
  ],
  [
    'the app is too old',
    () => refuse(TICKET, { refuse: 'APP_VERSION_TOO_OLD' }),
    '当前版本过旧，暂时无法连接。请更新到最新版后再试——换服务器不会有帮助。',
  ],
  ['the member refuses the VPN', () => screen.engine.consent('denied'), ASK_FOR_CONSENT],
  [
    'the system could not ask',
    () => screen.engine.consent('activity_unavailable'),
    '画面尚未就绪，请稍候再点一次连接',
  ],
  ['the engine refuses the profile', () => screen.engine.play('setProfile', { fails: 'config_empty' }), FAILED],
  ['the tunnel does not open', () => screen.engine.play('boxOpen', { works: true, fails: 'sing_box_dial_error' }), FAILED],
])('when %s, the member is told and can try again', async (_, upset, toast) => {
  // The second that follows lets a change of network be noticed before the connect begins.
  upset();
  await pass(1_000);
  const connecting = screen.actions.connect.handleStart();
  await pass(60_000);
  await connecting;
  // Compares the whole list, so a second message about the same failure would fail the test as
  // well.
  expect(screen.toasts).toEqual([toast]);
  expectAtRest();

  // Undoes whatever the row has upset, be it service, network, engine or consent, so that the same
  // steps serve all rows.
  screen.service.faults.clear();
  changeNetwork({ type: 'wifi', isConnected: true });
  screen.engine.reset();
  screen.engine.consent('granted');
  void screen.actions.connect.handleStart();
  await pass(3_000);
  expect(screen.store.get().isVpnConnected).toBe(true);
});

function refuse(where: string, fault: Fault): void {
  screen.service.faults.set(where, fault);
}

/**
 * The phone has to report the loss as well. Refused requests alone, as in the row before, give the
 * general message instead of the one about the network.
 */
function goOffline(): void {
  refuse('/api/*', { transport: 'refused' });
  changeNetwork({ type: 'none', isConnected: false });
}

test('a member whose sign-in is gone is led to the sign-in screen', async () => {
  const end = jest.fn();
  const stop = tokenManager.onTokenExpired(end);
  // Takes the stored tokens away behind the running app, so the connect itself has to discover the
  // loss.
  secrets.clear();
  await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
  stop();
  expect(end).toHaveBeenCalledTimes(1);
  expectAtRest();
});

test('one attempt sends one report at most, and attempts in a row share one', async () => {
  // An hour ahead, so that reports from earlier tests do not count as the same row of attempts.
  jest.setSystemTime(Date.now() + 3_600_000);
  jest.mocked(reportLogs).mockClear();
  refuse(TICKET, { refuse: 'NOT_FOUND' });
  await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
  await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
  // Two failed attempts, one call.
  expect(jest.mocked(reportLogs).mock.calls).toEqual([
    ['auto', { vpnStatus: expect.stringMatching(/^start_failed:android:/), lastError: 'ISSUE_TICKET:NOT_FOUND' }],
  ]);
});

test('a service that wants to be left alone is, for as long as it said', async () => {
  const { actions, store, service } = screen;
  // The refusal asks for 20 seconds of quiet. The second attempt comes one second later, so it
  // shows 19 seconds left and must end without asking for a ticket.
  refuse(TICKET, { refuse: 'BACKEND_TEMPORARY_FAILURE', data: { reason: 'rate_limited', retryAfterSeconds: 20 } });
  await Promise.all([actions.connect.handleStart(), pass(1_000)]);
  // Marks where the first attempt's requests end, so that the slice below holds those of the
  // second.
  const asked = service.requests.length;
  await Promise.all([actions.connect.handleStart(), pass(1_000)]);
  expect(store.get().memberPendingUi).toEqual({
    offerNodeSwitch: false,
    backoff: { nodeId: expect.any(Number), remainSec: 19, kind: 'rate_limited' },
  });
  expect(service.requests.slice(asked).filter((request) => request === TICKET)).toEqual([]);
  expectAtRest();
});

test('a member may insist on a node whose profile is still being made', async () => {
  const { actions, store } = screen;
  await actions.switch.handleKeloSmartSelect();
  // Refuses once only. The second attempt is therefore held back by the app's own waiting time,
  // not by the service, and the override gets through because the service would have agreed by
  // then.
  refuse(TICKET, { refuse: 'MEMBER_V3_MATERIALIZATION_PENDING', times: 1 });
  await Promise.all([actions.connect.handleStart(), pass(1_000)]);
  expect(store.get().memberPendingUi).toEqual({ offerNodeSwitch: false });
  await Promise.all([actions.connect.handleStart(), pass(1_000)]);
  expect(store.get()).toMatchObject({ isVpnConnected: false, memberPendingUi: { backoff: { kind: 'pending' } } });
  actions.connect.handleKeloPendingOverride();
  await pass(1_000);
  expect(store.get()).toMatchObject({ isVpnConnected: true, memberPendingUi: null });
});

// The last column is the moment of the sign-out, chosen to fall inside the slow step: 300 ms into
// 500, one second into two, or one second into fifteen.
test.each([
  ['the profile is built', () => screen.engine.play('buildEngineProfile', { delayMs: 500, works: true }), 300],
  ['the engine takes the profile', () => screen.engine.play('setProfile', { delayMs: 500, works: true }), 300],
  ['the tunnel opens', () => screen.engine.conditions({ openMs: 2_000 }), 1_000],
  ['an open hangs that comes up all the same', () => screen.engine.play('boxOpen', { delayMs: 15_000, works: true }), 1_000],
])('a sign-out while %s leaves no tunnel behind and no complaint', async (_, slow, afterMs) => {
  slow();
  const connecting = screen.actions.connect.handleStart();
  await pass(afterMs);
  const leaving = closeVpnForSessionEnd('explicit_logout');
  // Outlasts the slowest row, whose open comes up after 15 seconds, so a tunnel that arrives late
  // would be seen.
  await pass(30_000);
  await Promise.all([connecting, leaving]);
  expectAtRest();
  expect(screen.toasts).toEqual([]);
});

test.each([
  ['comes up', () => undefined],
  ['fails', () => Promise.reject(new Error('no route'))],
])('an open that hung over a sign-out and %s late leaves the next tunnel alone', async (_, end) => {
  // The hung open settles at 20 seconds. The sign-out comes at one, and the next dashboard starts
  // to connect at 13, so the late end falls into the life of the new tunnel.
  jest.spyOn(vedo(), 'open').mockImplementationOnce(() => new Promise((wake) => setTimeout(wake, 20_000)).then(end));
  void screen.actions.connect.handleStart();
  await pass(1_000);
  await Promise.all([closeVpnForSessionEnd('explicit_logout'), pass(12_000)]);
  screen.close();

  const next = createDashboard();
  next.show();
  // The old screen is closed already; afterEach now has to end the new dashboard.
  screen.close = next.end;
  await Promise.all([next.actions.connect.handleStart(), pass(20_000)]);
  expect([screen.engine.state().status, next.store.get().isVpnConnected]).toEqual(['connected', true]);
});

test('a step that fails after the open leaves the tunnel shown, and the later steps run', async () => {
  const fail = () => {
    throw new Error('no network module');
  };
  // The failing step is registered before the later one, so the later one can run only if the
  // error is kept from stopping the rest.
  screen.events.on('opened', fail);
  const later = jest.fn();
  screen.events.on('opened', later);
  await Promise.all([screen.actions.connect.handleStart(), pass(3_000)]);
  expect(screen.store.get()).toMatchObject({ isVpnConnected: true, effectiveRoutingMode: 'global' });
  expect([later.mock.calls.length, screen.toasts]).toEqual([1, []]);
});

test('a connect that the app starts by itself is not taken for a tap', async () => {
  const { actions, store, rebuild } = screen;
  // The one call expected at the end belongs to the first connect, which stands for the tap. A
  // second would mean that the automatic one had passed for a tap too.
  const tapped = jest.spyOn(vedo(), 'beginVpnConsentManualAttempt');
  await Promise.all([actions.connect.handleStart(), pass(1_000)]);
  // Loses the connection without a stop by the member, which is why the app connects again by
  // itself some seconds later.
  rebuild.giveUp(new Error('no route'));
  await pass(1_000);
  expect(store.get().isVpnConnected).toBe(false);
  await pass(3_000);
  expect([store.get().isVpnConnected, tapped.mock.calls.length]).toEqual([true, 1]);
});

test("home's button takes the smart pick when it names no node, and the page of a lost connection the one that it names", async () => {
  const { actions, store, rebuild, engine } = screen;
  const raw = { 103: { latency: 35, measuring: false } };
  screen.hear({ latencies: { ...screen.inputs.get().latencies, getRawLatencySnapshot: () => raw } });
  store.set({ choice: { nodeId: 104, by: 'app' } });
  for (const [tap, nodeId] of [
    [actions.connect.handleKeloConnect, 103],
    [actions.view.reconnectAfterError, 104],
  ] as const) {
    // Both rounds begin on node 104, and the choice is then emptied so that it cannot decide where
    // the tap leads. Home's button falls back to 103, the one node with a measured latency, while
    // the page of the lost connection still names 104.
    await Promise.all([actions.connect.handleStart(undefined, 104), pass(1_000)]);
    store.set({ choice: { nodeId: null, by: 'app' } });
    rebuild.giveUp(new Error('no route'));
    // Short enough to come before the app's own reconnect, so the tap is what connects.
    await pass(500);
    tap();
    await pass(1_000);
    expect([engine.state().status, store.get().memberConnectedNodeId]).toEqual(['connected', nodeId]);
    await Promise.all([actions.close.handleUserDisconnect(), pass(1_000)]);
  }
});

test('after a sign-out, requests no longer count on the tunnel', async () => {
  await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
  expect(getApiRouteVpnUp()).toBe(true);
  await Promise.all([closeVpnForSessionEnd('explicit_logout'), pass(1_000)]);
  screen.close();
  // The answer is kept outside the screen, so it is read again after the screen has gone.
  expect(getApiRouteVpnUp()).toBe(false);
});

test('a stop waits for nothing while a connect runs, and changes nothing', async () => {
  // The open takes two seconds and the stop comes after one, in the middle of the connect.
  screen.engine.conditions({ openMs: 2_000 });
  void screen.actions.connect.handleStart();
  await pass(1_000);
  // Awaited without moving the clock: handleStop returns early while the dashboard is busy, and a
  // stop that waited for the connect would hang here.
  await screen.actions.close.handleStop();
  await pass(2_000);
  expect(screen.store.get()).toMatchObject({ isVpnConnected: true, running: null });
});

test('a tunnel that will not go down still shows as up, and can be stopped again', async () => {
  const { actions, store, engine, toasts } = screen;
  await Promise.all([actions.connect.handleStart(), pass(1_000)]);
  const nodeId = store.get().memberConnectedNodeId;
  const closed = jest.fn();
  screen.events.on('closed', closed);
  // A close that never answers runs into both limits within the 15 seconds: the notice after
  // eight, then the failure.
  engine.play('boxClose', { neverSettles: true });
  const stopping = actions.close.handleStop();
  await pass(15_000);
  await stopping;
  expect(toasts).toEqual(['停止時間較長，仍在確認中', '停止失敗，重試中']);
  expect(store.get()).toMatchObject({ isVpnConnected: true, running: null, memberConnectedNodeId: nodeId });
  // The announcement belongs to a close that was verified. Made here, it would have let listeners
  // clear away a connection that still stands.
  expect(closed).not.toHaveBeenCalled();
  // With the engine answering again, the same stop must now succeed, so the failed one may leave
  // nothing that blocks it.
  engine.reset();
  await Promise.all([actions.close.handleStop(), pass(15_000)]);
  expectAtRest();
});
