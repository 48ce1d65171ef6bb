/*
 * Drives the plain backend as the app does, through HTTP requests and a simulated tunnel, and
 * checks its state through app.plain. Before each test a new user is played into the shared app
 * variable, and a test may replace him through beUser. The helpers read app when they are called,
 * so they follow that change. A heartbeat counts for a connected device, so tests ask for a ticket
 * first.
 */
import { buildNodeProfile, buildVlessPoolProfile } from '@/libs/vedo/profile';
import { DEVELOPMENT_ORIGINS, DEVELOPMENT_PLAIN_ACCOUNT } from '@/settings/development';
import { JSON_IP_URL } from '@/settings/public-ip';
import { playPlainUser } from '@/tests/fixtures/plain-user';
import { httpRequest } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { cacheDnsTxtDiscoveryPolicies, resolveSignedTxtBootstrap } from '@/utils/backend/dns-discovery';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { ROUTES, type SeededUser } from '.';

const MINUTE = 60_000;
const DEVICE = { deviceId: 'android-5b0c6f0e-6a51-4c6e-9d5b-3f1f6f0f7a11', platform: 'android' };

let app: Awaited<ReturnType<typeof playPlainUser>>;

const beUser = async (username: SeededUser) => void (app = await playPlainUser(username));

// The fake clock goes in before the user is made, so that his start already runs on it. Returning
// the promise makes Jest wait for him.
beforeEach(() => {
  jest.useFakeTimers();
  return beUser('plain');
});
afterEach(() => jest.useRealTimers());

/**
 * The call helper sends these without a bearer unless a test passes one; a refresh that carries
 * one is refused with 422.
 */
const WAYS_IN: string[] = [ROUTES.login, ROUTES.refresh, ROUTES.quickRedeem];

/**
 * The default token is worked out at each call, from the current app. Data that is no record
 * becomes an empty one, so tests can read its members without a check.
 */
async function call(route: string, body?: object, { token = WAYS_IN.includes(route) ? '' : app.token, brand = 'plain' } = {}) {
  // A route is one string of method and path, such as 'POST /api/client/node-health-event', and is
  // split at the space.
  const [method = '', path = ''] = route.split(' ');
  const sender = { 'x-brand': brand, 'x-app-version': '1.0.0', 'x-platform': 'android' };
  const headers = { ...sender, 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) };
  const reply = await httpRequest(DEVELOPMENT_ORIGINS[0] + path, { method, headers, body: JSON.stringify(body) });
  const { code, data } = (await reply.json()) as JsonRecord;
  return { status: reply.status, code, data: asRecord(data) ?? {} };
}

const askTicket = (change: object = {}) => call(ROUTES.ticket, { userId: app.user.id, ...DEVICE, nodeId: 201, ...change });
/**
 * The argument is the tunnel's running total, not what was added since the last beat.
 */
const beat = (trafficBytes = 0) =>
  call(ROUTES.heartbeat, { userId: app.user.id, deviceId: DEVICE.deviceId, nodeId: 201, trafficBytes });

test('a refresh token is good for one use, sent alone and on its own lane', async () => {
  const { refreshToken } = app;
  // These three refusals must not use up the token: the proper refresh after them still succeeds
  // with it.
  expect((await call(ROUTES.refresh, { refreshToken }, { brand: 'veltrane' })).status).toBe(422);
  expect((await call(ROUTES.refresh, { refreshToken }, { token: app.token })).status).toBe(422);
  expect((await call(ROUTES.refresh, { refreshToken, ...DEVICE })).status).toBe(422);
  const { data: next } = await call(ROUTES.refresh, { refreshToken });
  expect(next).toEqual({ token: expect.any(String), refreshToken: expect.any(String) });
  // The second use is refused and also counted as a replay.
  expect([(await call(ROUTES.refresh, { refreshToken })).status, app.plain.sessions.replays()]).toEqual([401, 1]);
  await call(ROUTES.logout, { refreshToken: next['refreshToken'] });
  // Logging out with the refresh token ends the access token of the same pair too.
  expect((await call(ROUTES.tier, undefined, { token: String(next['token']) })).status).toBe(401);
});

test.each([
  ["another user's id", { userId: 1 }, 422, undefined],
  ['a fingerprint for the device', { deviceId: 'lt:5b0c6f0e' }, 422, undefined],
  ['the merged entry', { nodeId: -999 }, 403, 'NODE_UNAVAILABLE'],
  ['a node beyond the plan', { nodeId: 211 }, 403, 'ACL_VLESS_NOT_ALLOWED'],
])('no ticket and no place for %s', async (_, change, status, denyReason) => {
  await beUser('basic');
  const reply = await askTicket(change);
  // The empty presence shows that a refused ticket takes no place.
  expect([reply.status, reply.data['denyReason'], app.plain.presence.all()]).toEqual([status, denyReason, []]);
});

test('a full account names its devices, and a kick signs one out and frees its place', async () => {
  const { presence } = app.plain;
  // The places go to phones with random ids, so this test's own device is not among them and meets
  // the limit.
  presence.fill(app.user);
  const [first, second] = presence.all().map(({ deviceId }) => deviceId);
  const activeDevices = [{ deviceId: first }, { deviceId: second }];
  // The limit comes as HTTP 200, so the code 2 is what tells it from a success.
  expect(await askTicket()).toMatchObject({ status: 200, code: 2, data: { maxDevices: 2, activeDevices } });
  expect(await beat()).toMatchObject({ status: 200, code: 1 });
  // A filled place has no sign-in of its own, so one is opened for the first device to show that
  // the kick revokes it.
  const { token } = app.plain.sessions.open(app.user, { deviceId: first });
  await call(ROUTES.kick, { deviceId: first });
  expect((await call(ROUTES.tier, undefined, { token })).data).toEqual({ errorCode: 'DEVICE_SESSION_REVOKED' });
  expect([(await askTicket()).code, (await beat()).code]).toEqual([0, 0]);
  // The list is oldest first: the second phone stays, and this device follows in the place that
  // was freed.
  expect(presence.all().map(({ deviceId }) => deviceId)).toEqual([second, DEVICE.deviceId]);
});

test('traffic counts across tunnels until it is used up, and time from the first ticket', async () => {
  await beUser('daily');
  await askTicket();
  const left = async (mb: number) => (await beat(mb * 1024 * 1024)).data['remainingTrafficMb'];
  // The totals add 100, 200, 50 and 200 MB to a quota of 500. The third is below the second and
  // counts in full as a new tunnel, which makes 350 used; the fourth makes 550, and what is left
  // stops at 0.
  expect([await left(100), await left(300), await left(50), await left(250)]).toEqual([400, 200, 150, 0]);
  expect(await askTicket()).toMatchObject({ code: 1, data: { errorCode: 'QUOTA_EXCEEDED' } });

  await beUser('timed');
  await askTicket();
  jest.advanceTimersByTime(20 * MINUTE);
  // A second ticket for a connected device keeps its connectedAt, so 20 of the 30 minutes are gone
  // and 10 remain.
  await askTicket();
  expect((await beat()).data).toEqual({ sessionDurationMinutes: 30, remainingDurationMinutes: 10 });
  jest.advanceTimersByTime(10 * MINUTE);
  // At exactly 0 minutes the reply orders the disconnect, and the same beat removes the device.
  expect([(await beat()).data['action'], app.plain.presence.all()]).toEqual(['disconnect', []]);
});

test('a quick sign-in credential is good once, on its device, and a replay ends its successor too', async () => {
  const { data: first } = await call(ROUTES.quickIssue, { ...DEVICE, storageStrategy: 'android_keystore_manual_auth' });
  const redeem = async ({ credentialId, secret }: JsonRecord, change: object = {}) =>
    (await call(ROUTES.quickRedeem, { credentialId, secret, ...DEVICE, ...change })).data;
  // The changed id still fits the device pattern, so the refusal comes from the comparison with
  // the credential's device and not from validation.
  const otherDevice = { deviceId: DEVICE.deviceId.replace('5b', '00') };
  expect(await redeem(first, otherDevice)).toEqual({ errorCode: 'QUICK_LOGIN_INVALID' });
  // The try from the other device spent nothing, so the first secret still works here and gives
  // generation 1 under the same credentialId.
  const second = asRecord((await redeem(first))['credential']) ?? {};
  expect(second).toMatchObject({ credentialId: first['credentialId'], generation: 1 });
  expect(await redeem(first)).toEqual({ errorCode: 'QUICK_LOGIN_REPLAY' });
  // The second secret was never used, but the replay deleted the credential it belongs to, so it
  // is invalid and not itself a replay.
  expect(await redeem(second)).toEqual({ errorCode: 'QUICK_LOGIN_INVALID' });
});

test('a change of password wants the old one and a bound sign-in, and ends the others', async () => {
  const { password } = DEVELOPMENT_PLAIN_ACCOUNT;
  const change = async ({ token, refreshToken }: typeof unbound, currentPassword: string, newPassword: string) =>
    (await call(ROUTES.changePassword, { currentPassword, newPassword, currentRefreshToken: refreshToken }, { token })).data;
  // Opened without a device id, which is what makes the change ask for a new sign-in.
  const unbound = app.plain.sessions.open(app.user);
  expect(await change(unbound, password, 'Other2026')).toEqual({ errorCode: 'PASSWORD_CHANGE_RELOGIN_REQUIRED' });
  expect(await change(app, 'wrong', 'Other2026')).toEqual({ errorCode: 'CURRENT_PASSWORD_INCORRECT' });
  // Fails for want of a capital letter. The refused tries leave the password as it was, so the
  // next change can still name the old one.
  expect(await change(app, password, 'other2026')).toEqual({ errorCode: 'NEW_PASSWORD_INVALID' });
  const { refreshToken } = await change(app, password, 'Other2026');
  // One session remains, with the renewed refresh token; the unbound one has ended.
  expect(app.plain.sessions.all().map((session) => session.refreshToken)).toEqual([refreshToken]);
  const login = async (tried: string) =>
    (await call(ROUTES.login, { brand: 'plain', username: 'plain', password: tried })).code;
  expect([await login(password), await login('Other2026')]).toEqual([1, 0]);
});

test("the signed record leads to this brand's own rows", async () => {
  // The expected rows come from the service's own state, so the test needs no second copy of the
  // node list.
  const rows = app.service.state.discovery.rows('plain');
  await cacheDnsTxtDiscoveryPolicies(rows, 'plain:9001');
  expect(await resolveSignedTxtBootstrap('plain:9001', app.token)).toEqual(rows);
});

describe('a tunnel to these nodes', () => {
  const workers = () => app.service.state.discovery.rows('plain').filter(({ nodeType }) => nodeType === 'vless');
  const ipOf = (id: number) => app.plain.nodes.withId(id).ip;

  // The profile needs the token from a ticket's profileSession, so each call asks for a ticket for
  // that node first.
  async function nodeProfile(nodeId: number): Promise<string> {
    const row = app.service.state.discovery.rows('plain').find(({ id }) => id === nodeId)!;
    const token = String(asRecord((await askTicket({ nodeId })).data['profileSession'])?.['token']);
    const { ip: lineIP, port, config: nodeConfigJson, nodeType } = row;
    return buildNodeProfile({ lineIP, port, token, nodeConfigJson, nodeType, vlessWorkers: workers() });
  }

  /** The address that the internet sees through it, or null when nothing comes through. */
  async function exitOf(profile: string): Promise<unknown> {
    await native.box?.requireVpnPermissionWithOutcome?.();
    await native.box?.setProfile?.(profile, 'node');
    // The clock is fake, so it has to move while boxOpen is pending; awaiting boxOpen alone would
    // stall on a timer that it set.
    await Promise.all([native.box?.boxOpen?.(), jest.advanceTimersByTimeAsync(1_000)]);
    const reply = await httpRequest(JSON_IP_URL).catch(() => null);
    return reply && asRecord(await reply.json())?.['ip'];
  }

  test("shows its node's exit, unless the node is dead", async () => {
    // One after another, since all share one native box. Node 203 shows why exitIp is compared and
    // not ip: the two differ there.
    for (const { id, exitIp } of app.plain.nodes.list) expect(await exitOf(await nodeProfile(id))).toBe(exitIp);
    app.engine.killNodes(ipOf(203), ipOf(211));
    // The second profile shows that a dead node does not spoil the tunnel to the next.
    expect([await exitOf(await nodeProfile(203)), await exitOf(await nodeProfile(202))]).toEqual([null, ipOf(202)]);
    // With worker 211 dead, the pool has to come out through 212.
    expect(await exitOf(await buildVlessPoolProfile(workers()))).toBe(ipOf(212));
  });

  test('may be up and dead, and the next one well again', async () => {
    const profile = await nodeProfile(201);
    await exitOf(profile);
    app.engine.killTunnels(2);
    app.engine.aliveBeat('no-mtu');
    // Being connected is not proof of carrying traffic: the state still says so, with an MTU of 0.
    expect(await native.box?.getNativeVpnAliveState?.()).toMatchObject({ isConnected: true, tunMtu: 0 });
    // The array is evaluated in order, so the first value is read from the old tunnel before
    // exitOf opens another. The next tunnel is dead as well, and the one after it works.
    expect([app.engine.way()?.carries, await exitOf(profile), await exitOf(profile)]).toEqual([false, null, ipOf(201)]);
  });
});
