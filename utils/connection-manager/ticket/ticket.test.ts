import { fired } from '@/tests/fixtures/fired-markers';
import { playPlainUser } from '@/tests/fixtures/plain-user';
import { changeAppState } from '@/tests/platform/app-state';
import { startPhoneTimers } from '@/tests/platform/timers';
import { success } from '@/tools/service/exchange';
import type { Fault } from '@/tools/service/faults';
import { declined, denied, REFUSALS, ROUTES } from '@/tools/service/plain';
import { tokenManager } from '@/utils/credentials/token-manager';
import { abortInflightTicketCalls, ConnectionManager, DeviceLimitError, isAccountMissingError } from '..';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/api-interceptor/connectivity-check', () => ({ diagnoseNetwork: jest.fn() }));

const NODE = 202;
const DEADLINE = { name: 'AbortError', message: 'ticket-total-deadline-abort' };
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const abortCauses = () => fired('ticket-total-deadline-abort').map(({ cause }) => cause);

let timers: ReturnType<typeof startPhoneTimers>;
let world: Awaited<ReturnType<typeof playPlainUser>>;
let manager: ConnectionManager;

const asked = (route: string) => world.service.received(route).length;
const places = () => world.plain.presence.all().map(({ nodeId }) => nodeId);

/** Resolves to the ticket or to the error, and to how long the call took. */
async function issue(options = {}) {
  const startedAt = Date.now();
  const call = manager.issueConnectTicket(1, NODE, { startHeartbeat: false, ...options });
  const end = await call.catch((error: unknown) => error);
  return { end, tookMs: Date.now() - startedAt };
}

async function issueAndWait(options = {}) {
  const call = issue(options);
  await pass(20_000);
  return call;
}

beforeEach(async () => {
  jest.clearAllMocks();
  changeAppState('active');
  timers = startPhoneTimers();
  world = await playPlainUser();
  manager = new ConnectionManager();
});

afterEach(async () => {
  await manager.disconnect();
  await pass(0);
  const left = timers.left();
  jest.useRealTimers();
  expect(left).toEqual([]);
});

it("takes a place for the token's user, and gives it back although a sign-out follows at once", async () => {
  const { issueSeq } = manager.getLastIssuedTicketSnapshot();
  const { end } = await issueAndWait();
  expect(end).toMatchObject({ profileSession: { token: world.plain.tickets.issued[0]?.token } });
  expect(manager.getCurrentConnection()).toMatchObject({ userId: world.user.id, nodeId: NODE });
  expect([manager.isConnectionDesired(), manager.isCurrentlyConnected(), places()]).toEqual([true, false, [NODE]]);
  expect(asked(ROUTES.heartbeat)).toBe(0);

  void manager.disconnect();
  await tokenManager.clearToken();
  await pass(0);
  manager.setTunnelReady(true);
  expect([manager.isConnectionDesired(), manager.isCurrentlyConnected(), places()]).toEqual([false, false, []]);
  const snapshot = manager.getLastIssuedTicketSnapshot();
  expect(snapshot).toMatchObject({ nodeId: NODE, ttlSec: 21_600, issueSeq: issueSeq + 1 });
  expect(Number(snapshot.expiresAtMs) - Number(snapshot.issuedAtMs)).toBeGreaterThan(21_598_000);
});

it('leaves a staged ticket unrecorded until it is adopted, and withdraws only one that is not needed', async () => {
  await issueAndWait({ recordConnection: false });
  const overtaken = manager.adoptIssuedConnection(1, NODE);
  await manager.disconnect();
  await overtaken;
  await pass(0);
  expect([manager.isConnectionDesired(), places()]).toEqual([false, []]);
  await issueAndWait({ recordConnection: false });
  await manager.withdrawIssuedTicket(1, NODE);
  await pass(0);
  expect(places()).toEqual([]);

  world.service.faults.set(ROUTES.ticket, { after: true, delayMs: 1_000 });
  void issue({ recordConnection: false });
  await manager.withdrawIssuedTicket(1, NODE);
  await pass(1_000);
  await manager.adoptIssuedConnection(1, NODE);
  await manager.withdrawIssuedTicket(1, NODE);
  await pass(0);
  expect([manager.isCurrentlyConnected(), places(), asked(ROUTES.heartbeat)]).toEqual([true, [NODE], 1]);
});

it('reports a connection without a ticket, and names the devices when there is no place left', async () => {
  await manager.connect(1, NODE, { startHeartbeat: false });
  expect([manager.isConnectionDesired(), places()]).toEqual([true, [NODE]]);
  await manager.disconnect();
  await pass(0);

  world.plain.presence.fill(world.user);
  const activeDevices = world.plain.presence
    .all()
    .map(({ deviceId, platform, connectedAt }) => ({ deviceId, platform, connectedAt }));
  const { end } = await issueAndWait();
  expect(end).toBeInstanceOf(DeviceLimitError);
  expect(end).toMatchObject({ message: '裝置數已達上限', maxDevices: 2, activeDevices });
  await expect(manager.connect(1, NODE)).rejects.toBeInstanceOf(DeviceLimitError);
});

const session = { token: ' vt_a ', expired: 1 };
const ticketWith = (fields: object) => success({ expiresAt: 1, ttlSeconds: '60', profileSession: session, ...fields });
const UNUSABLE = { message: '後台未簽出 VPN profile session' };

it.each<[string, Fault, object, number]>([
  ['a bare device limit', declined('', null, 2), { maxDevices: 1, activeDevices: [] }, 1],
  ['a business refusal', REFUSALS.quotaExceeded, { name: 'ApiError', code: 1 }, 1],
  ['a denial', denied('TIER_EXPIRED'), { name: 'TicketDenyError', denyReason: 'TIER_EXPIRED' }, 1],
  ['a bare 403', { status: 403, body: '' }, { status: 403 }, 1],
  ['another code', declined('busy', null, 7), { code: 7 }, 3],
  ['an empty success', success(null), { message: 'connect ticket 簽出失敗' }, 1],
  ['a token of another kind', ticketWith({ profileSession: { ...session, token: 'abc' } }), UNUSABLE, 1],
  ['a life that is no number', ticketWith({ ttlSeconds: 'long' }), UNUSABLE, 1],
])('fails on %s and records nothing', async (_, fault, error, requests) => {
  world.service.faults.set(ROUTES.ticket, fault);
  const { end } = await issueAndWait();
  expect(end).toMatchObject(error);
  expect([asked(ROUTES.ticket), manager.isConnectionDesired(), isAccountMissingError(end)]).toEqual([requests, false, false]);
});

it.each([
  [[' trojan ', 7, ''], ['trojan']],
  [undefined, null],
])('reads the allowed protocols %j', async (allowedProtocols, read) => {
  world.service.faults.set(ROUTES.ticket, ticketWith({ allowedProtocols }));
  const { end } = await issueAndWait();
  expect(end).toEqual({ expiresAt: 1, ttlSeconds: 60, profileSession: { token: 'vt_a', expired: 1 }, allowedProtocols: read });
});

it('asks nothing behind a captive portal, and takes a gate that fails for an open one', async () => {
  manager.isHeldByCaptivePortal = () => true;
  expect((await issueAndWait()).end).toMatchObject({ message: 'connect ticket blocked by captive portal gate' });
  expect(asked(ROUTES.ticket)).toBe(0);
  jest.spyOn(console, 'warn').mockImplementationOnce(() => undefined);
  manager.isHeldByCaptivePortal = () => {
    throw new Error('broken');
  };
  world.user.status = 'missing';
  expect(isAccountMissingError((await issueAndWait()).end)).toBe(true);
});

describe('its 15 seconds', () => {
  it('hold three tries, one and two seconds apart', async () => {
    world.service.faults.set(ROUTES.ticket, { ...declined('busy', null, 7), delayMs: 4_000, times: 2 });
    expect(await issueAndWait()).toMatchObject({ end: { ttlSeconds: 21_600 }, tookMs: 11_000 });
  });

  it('end a request that is never answered', async () => {
    world.service.faults.set(ROUTES.ticket, { transport: 'stall' });
    expect(await issueAndWait()).toMatchObject({ end: DEADLINE, tookMs: 15_000 });
    expect(abortCauses()).toEqual(['deadline']);
    await pass(30_000); // The routing looks for another origin.
  });

  it.each([
    [20_000, 15_000],
    [14_500, 14_500],
  ])('span the renewal after a 401 that takes %i ms, and no retry starts that cannot fit', async (delayMs, tookMs) => {
    world.service.faults.set(ROUTES.ticket, declined('busy', null, 7));
    world.service.faults.set(ROUTES.ticket, { ...REFUSALS.tokenInvalid, times: 1 });
    world.service.faults.set(ROUTES.refresh, { delayMs, times: 1 });
    expect(await issueAndWait()).toMatchObject({ end: DEADLINE, tookMs });
    expect(abortCauses()).toEqual(['deadline']);
  });

  it('pass in the background too', async () => {
    world.service.faults.set(ROUTES.ticket, { transport: 'stall' });
    const call = issue();
    await pass(0);
    changeAppState('background');
    await pass(40_000);
    changeAppState('active');
    expect((await call).end).toMatchObject({ name: 'AbortError' });
    expect(abortCauses()).toEqual(['app_resume_expired']);
  });
});

it.each<[string, string, Fault, string]>([
  ['the freshness check', ROUTES.refresh, { delayMs: 3_000 }, 'connect ticket call aborted'],
  ['the reply', ROUTES.ticket, { after: true, delayMs: 3_000 }, 'connect ticket call aborted'],
  ['the next try', ROUTES.ticket, { ...declined('busy', null, 7), after: true }, 'connect ticket retry aborted'],
])('ends at a disconnect while it waits for %s, and leaves no place taken', async (_, route, fault, message) => {
  world.plain.sessions.terms.lifeMs = 60_000;
  const short = world.plain.sessions.open(world.user);
  await Promise.all([tokenManager.setToken(short.token), tokenManager.setRefreshToken(short.refreshToken)]);
  world.service.faults.set(route, { ...fault, times: 1 });
  const call = issue();
  await pass(500);
  await manager.disconnect();
  abortInflightTicketCalls('underlay_lost');
  await pass(20_000);
  expect(await call).toMatchObject({ end: { name: 'AbortError', message }, tookMs: 500 });
  expect([abortCauses(), places(), manager.isConnectionDesired()]).toEqual([['user_disconnect'], [], false]);
});
