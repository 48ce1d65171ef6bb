/*
 * Drives a whole `ConnectionManager` against a played backend and checks which heartbeats reach
 * it, what the listeners hear and what is logged. Time is faked, so minutes pass only when a test
 * calls `pass`, and the app state changes only on demand. `beforeEach` builds a new user, service
 * and manager, and tests then bend the service through faults, orders or changes to the user.
 * `afterEach` disconnects and demands that no timer is left, so a leaked period fails the test
 * that leaked it.
 */
import { playPlainUser } from '@/tests/fixtures/plain-user';
import { changeAppState } from '@/tests/platform/app-state';
import { stored } from '@/tests/platform/key-value';
import { startPhoneTimers } from '@/tests/platform/timers';
import { ORDERS, REFUSALS, ROUTES } from '@/tools/service/plain';
import { tokenManager } from '@/utils/credentials/token-manager';
import { dnsDeathWatcher } from '@/utils/dns-death';
import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { showBrandedAlert } from '@/utils/notices/prompt';
import { ConnectionManager } from '..';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => undefined) }));
jest.mock('@/utils/notices/prompt', () => ({ hasPromptScreen: () => true, showBrandedAlert: jest.fn() }));
jest.mock('@/utils/api-interceptor/connectivity-check', () => ({ diagnoseNetwork: jest.fn() }));

const NODE = 202;
const MINUTE = 60_000;
/**
 * The async variant also lets promise callbacks run between timers, so `pass(0)` is enough to
 * carry a request and its reply through.
 */
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const lines = (start: string) => jest.mocked(logApp).mock.calls.filter(([, line]) => line.startsWith(start));
/**
 * Shared by all tests. `clearAllMocks` empties their calls before each one, and `cleanup` only
 * takes them off the manager, not out of this object.
 */
const hooks = { onQuotaUpdate: jest.fn(), onForceDisconnect: jest.fn(), onConnectionUnstable: jest.fn() };

let timers: ReturnType<typeof startPhoneTimers>;
let world: Awaited<ReturnType<typeof playPlainUser>>;
let manager: ConnectionManager;

/**
 * Requests that the service refuses count too, which the back-off test relies on.
 */
const beats = () => world.service.received(ROUTES.heartbeat).map(({ body }) => body);

/**
 * With 0 ms it counts just the beats that are sent at once.
 */
async function beatsWithin(ms: number): Promise<number> {
  const before = beats().length;
  await pass(ms);
  return beats().length - before;
}

/**
 * The `pass(0)` lets the first beat be answered, so its quota and orders have taken effect when a
 * test goes on.
 */
async function connect(): Promise<void> {
  await manager.issueConnectTicket(world.user.id, NODE);
  await pass(0);
}

beforeEach(async () => {
  jest.clearAllMocks();
  jest.spyOn(console, 'log').mockImplementation();
  stored.clear();
  changeAppState('active');
  timers = startPhoneTimers();
  world = await playPlainUser();
  manager = Object.assign(new ConnectionManager(), hooks);
});

afterEach(async () => {
  await manager.disconnect();
  await pass(0);
  // Read before the real timers return and checked after that, so a failed check cannot leave fake
  // timers behind for the next test.
  const left = timers.left();
  jest.useRealTimers();
  expect(left).toEqual([]);
});

it('beats every minute while the plan is limited, else every five, and once more at each change', async () => {
  const tick = jest.spyOn(dnsDeathWatcher, 'onHeartbeatTick');
  world.user.dailyTrafficMb = 500;
  manager.getTrafficBytes = () => 100 * 2 ** 20 + 0.4;
  await connect();
  // Two beats, not one: the first reply turns the quota from unlimited to limited, and that change
  // starts the period anew with a beat of its own.
  expect([beats().length, tick.mock.calls.length]).toEqual([2, 2]);
  // 500 MB a day less the 100 MB reported leaves 400.
  expect(manager.quotaInfo).toEqual({ remainingTrafficMb: 400, remainingDurationMinutes: null, isLimited: true });
  expect(hooks.onQuotaUpdate).toHaveBeenLastCalledWith(manager.quotaInfo);
  // The period is already running, so this must add no beat to the three that follow.
  manager.resumeHeartbeat();
  expect(await beatsWithin(3 * MINUTE)).toBe(3);

  world.user.dailyTrafficMb = 0;
  // The beat at the minute learns that the limit is gone and the restart sends the second. The
  // next one is due exactly five minutes later.
  expect([await beatsWithin(MINUTE), await beatsWithin(5 * MINUTE - 1), await beatsWithin(1)]).toEqual([2, 0, 1]);
});

it('backs off after three failures, and takes up its period only when the tunnel has been found up', async () => {
  const mend = world.service.faults.set(ROUTES.heartbeat, REFUSALS.connectionNotFound);
  await connect();
  // Failures so far: one at the connect, one at five minutes. The third, at ten minutes, tips the
  // manager into backing off.
  await pass(5 * MINUTE);
  expect([manager.isCurrentlyConnected(), hooks.onConnectionUnstable.mock.calls]).toEqual([true, []]);
  await pass(5 * MINUTE);
  expect([manager.isCurrentlyConnected(), hooks.onConnectionUnstable.mock.calls]).toEqual([false, [[3]]]);
  expect(lines('心跳發送異常').at(-1)).toMatchObject([
    'warn',
    '心跳發送異常 (失敗次數: 3)',
    { benign_class: 'connection_not_found' },
  ]);
  // Each wait doubles from 30 seconds. The fifth would be 480 seconds and is capped at 300.
  for (const seconds of [30, 60, 120, 240, 300]) {
    expect([await beatsWithin(seconds * 1000 - 1), await beatsWithin(1)]).toEqual([0, 1]);
  }

  mend();
  // The pending single beat succeeds, yet no period follows it, since a reply alone does not
  // restart one.
  expect(await beatsWithin(30 * MINUTE)).toBe(1);
  manager.resumeHeartbeat();
  // One beat at once and one at the end of the five-minute period.
  expect([manager.isCurrentlyConnected(), await beatsWithin(5 * MINUTE)]).toEqual([true, 2]);
});

it.each(['pause', 'disconnect', 'cleanup'] as const)('leaves no back-off timer after a %s', async (end) => {
  world.service.faults.set(ROUTES.heartbeat, REFUSALS.connectionNotFound);
  await connect();
  await pass(10 * MINUTE);
  // The one timer is the back-off's, because the period was stopped when the third beat failed.
  expect(timers.left()).toHaveLength(1);
  await manager[end]();
  await pass(0);
  expect(timers.left()).toEqual([]);
});

it('counts a heartbeat that is never answered as failed after 15 seconds', async () => {
  // The request hangs without an answer, so only the wall timeout can end it.
  world.service.faults.set(ROUTES.heartbeat, { transport: 'stall' });
  await connect();
  await pass(15_000);
  const timeout = { message: expect.stringMatching(/heartbeat-api/) };
  expect(lines('心跳發送異常')).toMatchObject([['error', '心跳發送異常 (失敗次數: 1)', timeout]]);
  await manager.disconnect();
  expect(await beatsWithin(MINUTE)).toBe(0);
});

it('rests in the background and beats at once on the return', async () => {
  const noteResume = jest.spyOn(dnsDeathWatcher, 'noteForegroundResume');
  await connect();
  changeAppState('background');
  manager.pause();
  manager.pause();
  // Has no effect while the app state is still background.
  manager.resume();
  await manager.refreshHeartbeat();
  // Two refreshes while paused send nothing and log one skip line, as the reason has not changed.
  await manager.refreshHeartbeat();
  expect([timers.left(), await beatsWithin(10 * MINUTE)]).toEqual([[], 0]);

  changeAppState('active');
  manager.resume();
  manager.resume();
  // The second `resume` finds the period running and neither beats nor notes a return again.
  expect([await beatsWithin(0), noteResume.mock.calls.length]).toEqual([1, 1]);
  manager.pause();
  // Starting in the foreground lifts the pause by itself, which the last log line below shows.
  manager.resumeHeartbeat();
  expect(await beatsWithin(0)).toBe(1);
  expect(lines('[VPN627').map(([, line]) => line)).toEqual([
    '[VPN627_HB_PAUSE] connected=true',
    '[VPN627_HB_SKIP] reason=paused',
    '[VPN627_HB_RESUME] wasPaused=true connected=true tunnelReady=true start=true',
    '[VPN627_HB_PAUSE] connected=true',
    '[VPN627_HB_UNPAUSE_ON_START] appState=active',
  ]);
});

it('beats for a tunnel that came up in the background, once the check on the return has found it up', async () => {
  await manager.issueConnectTicket(world.user.id, NODE, { startHeartbeat: false });
  changeAppState('background');
  manager.pause();
  // Sets up a period although the app is paused in the background. Its beats are skipped, hence
  // the zero.
  manager.resumeHeartbeat();
  expect(await beatsWithin(10 * MINUTE)).toBe(0);

  // While the check runs the tunnel counts as not ready, so nobody calls `resume`.
  changeAppState('active');
  manager.resumeHeartbeat();
  expect([await beatsWithin(0), await beatsWithin(5 * MINUTE)]).toEqual([1, 1]);
});

it.each([
  [ORDERS.disconnect('維護中'), '維護中'],
  [ORDERS.quotaExceeded, '請續費或輸入兌換碼獲得高速連線'],
  [ORDERS.disconnect(), '連線已被伺服器終止'],
])('passes on the order %j', async (order, message) => {
  // The three rows cover an order with its own text, an error code that has a fixed text, and an
  // order with neither, which gets the default.
  world.plain.heartbeats.orderNext(order);
  await connect();
  expect(hooks.onForceDisconnect.mock.calls).toEqual([[message]]);
});

it('signs a revoked device out', async () => {
  world.plain.heartbeats.orderNext(ORDERS.sessionRevoked);
  await connect();
  // The sign-out replaces the forced disconnect, so the listener must stay silent.
  expect([tokenManager.getTokenSync(), hooks.onForceDisconnect.mock.calls]).toEqual([null, []]);
});

it('signs a banned account out and beats no more', async () => {
  await connect();
  world.user.status = 'banned';
  await pass(5 * MINUTE);
  expect(showBrandedAlert).toHaveBeenCalledWith(expect.objectContaining({ title: '登入已失效', message: '帳號已被封禁' }));
  expect(lines('[SessionRevoked]')).toMatchObject([['warn', expect.anything(), { source: 'heartbeat_account_banned' }]]);
  // A terminated account is not counted as a heartbeat failure, so there is no failure line and no
  // back-off timer.
  expect([timers.left(), lines('心跳發送異常')]).toEqual([[], []]);
});

it('keeps preferred addresses, echoes a rotation and sends the logs when asked', async () => {
  stored.set('vpn:preferred_ips', 'no JSON');
  expect(await ConnectionManager.getPreferredIPs()).toEqual([]);
  // Three orders travel in one reply. The refresh listener rejects, and the log request that is
  // handled after it must still be carried out.
  const orders = { ...ORDERS.preferredIPs('203.0.113.7'), ...ORDERS.nodeRefresh(NODE, 'noon'), ...ORDERS.requestLogs('r1') };
  world.plain.heartbeats.orderNext(orders, ORDERS.preferredIPs());
  manager.onNodeRefresh = () => Promise.reject(new Error('broken'));
  await connect();
  await manager.refreshHeartbeat();
  // The second reply brought no new address and must not wipe the stored one. The port is filled
  // in as 443.
  expect(await ConnectionManager.getPreferredIPs()).toEqual([{ address: '203.0.113.7', port: 443 }]);
  // The first beat goes out before any rotation is known, the second echoes the stored time.
  expect(beats().map((body) => body['lastSeenHy2RotatedAt'])).toEqual([undefined, 'noon']);
  expect(jest.mocked(reportLogs).mock.calls).toEqual([
    ['admin_request', { requestId: 'r1', fullSession: true, vpnStatus: 'connected' }],
  ]);
});

it.each([
  ['an order', { after: true, delayMs: 2_000 }],
  ['a failure that would be tried again', { status: 503 }],
])('keeps %s for one connection away from the next', async (_, fault) => {
  // `grantLimited` would show up in `quotaInfo` if the late reply were taken in after the
  // disconnect.
  world.plain.heartbeats.orderNext({ ...ORDERS.disconnect(), grantLimited: true });
  world.service.faults.set(ROUTES.heartbeat, { ...fault, times: 1 });
  await connect();
  await pass(500);
  await manager.disconnect();
  // Without a heartbeat of its own, the new connection makes any beat or quota change traceable to
  // the old one.
  await manager.issueConnectTicket(world.user.id, NODE, { startHeartbeat: false });
  expect(await beatsWithin(MINUTE)).toBe(0);
  expect([manager.quotaInfo.isLimited, hooks.onForceDisconnect.mock.calls, lines('心跳發送異常')]).toEqual([false, [], []]);
});

it('forgets the connection and its listeners at a cleanup, and reports nothing', async () => {
  world.user.sessionDurationMinutes = 30;
  const onAccessTokenRefreshed = jest.fn();
  Object.assign(manager, { onAccessTokenRefreshed });
  await connect();
  manager.cleanup();
  await pass(0);
  // The three heartbeat listeners go, while the token listener stays in place.
  expect(manager).toMatchObject({ onQuotaUpdate: null, onForceDisconnect: null, onConnectionUnstable: null, onAccessTokenRefreshed });
  expect([manager.isConnectionDesired(), manager.quotaInfo.isLimited, timers.left()]).toEqual([false, false, []]);
  // The backend still counts the device as connected, which proves that no disconnect was
  // reported.
  expect(world.plain.presence.all()).toHaveLength(1);
});
