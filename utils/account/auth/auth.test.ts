/*
 * Drives the session code through whole sign-ins, restarts, revocations and sign-outs against a
 * local service, and checks state, stored secrets, requests and tunnel closes. `startApp` loads a
 * new copy of the app's modules over phone parts that stay the same, so a second call in a test
 * acts as a restart with the storage kept. `startSignedIn` builds on it with a real login of the
 * seeded member. The tunnel, the alert and the recovery are mocks whose recorded calls show the
 * order of an end. `stop`, `service` and `secrets` are shared by the tests, so they are renewed or
 * emptied around each one.
 */
import type * as AppState from '@/tests/platform/app-state';
import { setHttpFetch } from '@/tests/platform/http';
import { failing, secrets } from '@/tests/platform/secure-store';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { until } from '@/tests/fixtures/until';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import type * as ApiInterceptor from '@/utils/api-interceptor';
import type * as DeviceSession from '@/utils/credentials/device-session';
import type * as Tokens from '@/utils/credentials/token-manager';
import type * as MemberApi from '@/utils/member-api';
import type * as Backoff from '@/utils/member-connection/backoff';
import type * as Reticket from '@/utils/member-connection/reticket';
import type * as Auth from '.';

/**
 * Jest lifts the `jest.mock` calls above the imports and lets their factories use outer variables
 * only if the names begin with `mock`. Keep that prefix when renaming.
 */
const mockCloseTunnel = jest.fn<Promise<void>, [reason: string]>();
const mockAlert = jest.fn(async () => undefined);
const mockFreshen = jest.fn();
const mockCancelRecovery = jest.fn();
// Both ways to close the tunnel share one mock, so its call list shows their common order, and a
// full sign-out counts as two closes.
jest.mock('@/utils/session-end', () => ({ closeVpnForSessionEnd: mockCloseTunnel, closeLateTunnel: mockCloseTunnel }));
jest.mock('@/utils/member-connection/auto-recover', () => ({ notifyMemberAutoRecoverLogout: mockCancelRecovery }));
jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: mockAlert }));
jest.mock('@/utils/connection-manager', () => ({ connectionManager: { ensureFreshAccessToken: mockFreshen, cleanup: jest.fn() } }));
jest.mock('@/utils/backend/dynamic-origins', () => ({ armDynamicApiDomain: jest.fn() }));
jest.mock('@/utils/website/urls', () => ({ armWebsiteUrls: jest.fn() }));
jest.mock('@/platform/push', () => ({ push: null }));

const PHONE = ['secure-store', 'key-value', 'http', 'native-modules']
  .map((name) => `@/platform/${name}`)
  .map((name) => [name, jest.requireActual<object>(name)] as const);
/**
 * Compared with `toMatchObject`, so the state may hold further fields.
 */
const SIGNED_OUT = { session: null, isLoading: false };
/** One before the service is told, and one for a connect that began meanwhile. */
const SIGN_OUT_CLOSES = [['explicit_logout'], ['explicit_logout']];
/**
 * The reason these tests expect for each end the member did not ask for: a revoked device, a
 * refused refresh token or an expiry.
 */
const EXPIRED = 'token_expired_missing_refresh_token';

let service: LocalService;
let stop = (): void => undefined;

/** Starts the app's code anew on the same phone. */
function startApp() {
  // The app before must stop listening first, or two copies would react to the same events.
  stop();
  jest.resetModules();
  // `resetModules` empties only the module registry. A property of `globalThis` would survive it
  // and carry the old token manager into the new start.
  Reflect.deleteProperty(globalThis, '__tavmoTokenManager');
  // `doMock` is not lifted like `jest.mock`, so it works from here on and has to come before the
  // app's modules are required.
  PHONE.forEach(([name, part]) => jest.doMock(name, () => part));
  const { auth } = jest.requireActual<typeof Auth>('.');
  stop = auth.start();
  // Required after the reset, these come from the same registry as `auth` and so act on the same
  // instances as the app under test.
  return {
    auth,
    ...jest.requireActual<typeof AppState>('@/tests/platform/app-state'),
    ...jest.requireActual<typeof ApiInterceptor>('@/utils/api-interceptor'),
    ...jest.requireActual<typeof DeviceSession>('@/utils/credentials/device-session'),
    ...jest.requireActual<typeof MemberApi>('@/utils/member-api'),
    ...jest.requireActual<typeof Tokens>('@/utils/credentials/token-manager'),
  };
}

/**
 * Waits for the restore to finish before signing in, so that the two do not overlap.
 */
async function startSignedIn() {
  const app = startApp();
  await until(() => !app.auth.getState().isLoading);
  await app.auth.signInMember((await app.loginMember(SEEDED_MEMBER)).data);
  return app;
}

beforeEach(async () => {
  jest.clearAllMocks();
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  // `clearAllMocks` forgets calls but keeps implementations. The reset also drops a lasting
  // rejection or an unused one-time answer that an earlier test left here.
  mockCloseTunnel.mockReset().mockResolvedValue(undefined);
  secrets.clear();
  failing.clear();
  service = await joinLocalService();
});
afterEach(async () => {
  stop();
  await service.close();
});

it('keeps a member signed in over an offline restart, until a sign-out that ends everything in order', async () => {
  const { session } = (await startSignedIn()).auth.getState();
  // The requests made so far. Later checks count from here, so those of the login do not disturb
  // them.
  const online = service.requests('/*').length;
  service.faults.set('/*', { transport: 'refused' });
  const { auth, refreshMember } = startApp();
  // Read in the same tick as the start, before the stored tokens can have arrived.
  expect(auth.getState()).toMatchObject({ session: null, isLoading: true });
  await until(() => !auth.getState().isLoading);
  expect(auth.getState().session).toEqual(session);

  service.faults.clear();
  mockCancelRecovery.mockClear();
  // Checks the order from inside the first close: recovery is already cancelled and the service
  // has heard nothing new. A failed expectation rejects the close, which makes the sign-out reject
  // and the test fail.
  mockCloseTunnel.mockImplementationOnce(async () => {
    expect(mockCancelRecovery).toHaveBeenCalled();
    expect(service.requests('/*')).toHaveLength(online);
  });
  // Two sign-outs at once share one run: two closes and one pair of requests, not four and two.
  await Promise.all([auth.signOut(), auth.signOut()]);
  expect(mockCloseTunnel.mock.calls).toEqual(SIGN_OUT_CLOSES);
  const told = service.requests('/*').slice(online);
  expect(told.map(({ method, path }) => `${method} ${path}`)).toEqual([
    'DELETE /api/v1/auth/push-tokens',
    'POST /api/v1/auth/logout',
  ]);
  expect(auth.getState()).toMatchObject(SIGNED_OUT);
  expect([...secrets.keys()]).toEqual(['device_fingerprint']);
  const deviceId = secrets.get('device_fingerprint')!;
  // The logout also has to work on the service's side: the old refresh token is refused, even from
  // the same device.
  expect(await refreshMember(session!.refreshToken!, deviceId)).toMatchObject({ errorCode: 'TOKEN_INVALID' });
});

it('ends a revoked session once, with one alert, on the return to the app', async () => {
  const { auth, changeAppState } = await startSignedIn();
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  // Only the third state is a return from the background. The last `active` follows another
  // `active`, so the session is looked after once.
  for (const state of ['active', 'background', 'active', 'active']) changeAppState(state);
  expect(mockFreshen).toHaveBeenCalledTimes(1);
  await until(() => auth.getState().session === null);
  expect([mockCloseTunnel.mock.calls, mockAlert.mock.calls.length]).toEqual([[[EXPIRED]], 1]);
  expect([...secrets.keys()]).toEqual(['device_fingerprint']);
});

it('outlives its screens, and ends when the device is revoked while there are none', async () => {
  const { auth, handleDeviceSessionRevoked } = await startSignedIn();
  const { session } = auth.getState();
  const seen = new Set<unknown>();
  auth.subscribe(() => seen.add(auth.getState().session));
  // Changes the storage behind the running session. A restart that read it again would show the
  // token `older`, which the subscriber would record.
  secrets.set('member_token', 'older');
  for (const restart of [1, 2]) {
    stop();
    stop = auth.start();
    // Gives a wrongly repeated restore time to land before the next stop.
    await new Promise((resolve) => setTimeout(resolve, restart));
  }
  stop();
  expect([...seen].filter((one) => one !== session)).toEqual([]);
  await handleDeviceSessionRevoked('push_received');
  await until(() => auth.getState().session === null);
  expect(mockCloseTunnel.mock.calls).toEqual([[EXPIRED]]);
});

it.each<[string, (app: Awaited<ReturnType<typeof startSignedIn>>) => unknown]>([
  ['a sign-out', ({ auth }) => auth.signOut()],
  [
    'a revoked device',
    ({ changeAppState }) => {
      service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
      changeAppState('background');
      changeAppState('active');
    },
  ],
])('leaves the next member neither a wait nor a ticket of the one before, after %s', async (_, end) => {
  const app = await startSignedIn();
  const backoff = jest.requireActual<typeof Backoff>('@/utils/member-connection/backoff');
  const reticket = jest.requireActual<typeof Reticket>('@/utils/member-connection/reticket');
  // One fixed instant for the refusal and for the question at the end, so the 60-second wait
  // cannot simply have run out in between.
  const now = Date.now();
  const refusal = { nodeId: 7, kind: 'rate_limited', intent: 'manual', userStart: true, now } as const;
  backoff.noteMemberPendingBackoff({ ...refusal, body: { reason: 'rate_limited', retryAfterSeconds: 60 } });
  reticket.noteMemberReticketOk('entitlement_gained');
  // Proves that the first member's ticket is remembered. Without this the `pending` below would
  // show nothing.
  expect(reticket.requestMemberReticket('purchase')).toBe('deduped');

  // Not awaited, as the revoked device returns nothing to wait for. The state tells when the end
  // is done.
  end(app);
  await until(() => !app.auth.getState().session);
  expect(reticket.requestMemberReticket('purchase')).toBe('pending');
  expect(backoff.decideMemberRateLimitGate(now).blocked).toBe(false);
});

it('ends a session whose refresh token is refused, though the tunnel cannot be closed', async () => {
  const { auth, apiFetch } = await startSignedIn();
  service.state.devices.endSessions(service.state.accounts.named(SEEDED_MEMBER.username));
  // Rejects every close, not just one. Unlike a sign-out, an end forced by the service must go
  // through all the same.
  mockCloseTunnel.mockRejectedValue(new Error('still up'));
  const profile = () => apiFetch('/api/v1/account/profile', undefined, { method: 'GET', silent: true });
  // Two refused calls at the same time must lead to one end. `allSettled` is needed because the
  // calls themselves may reject.
  await Promise.allSettled([profile(), profile()]);
  await until(() => auth.getState().session === null);
  expect([mockCloseTunnel.mock.calls, mockAlert.mock.calls.length]).toEqual([[[EXPIRED]], 0]);
});

it('keeps the session when the tunnel stays up, so that the member can try again', async () => {
  const { auth } = await startSignedIn();
  // The secrets are copied, since the live map would always equal itself.
  const before = { state: auth.getState(), secrets: [...secrets] };
  mockCloseTunnel.mockRejectedValueOnce(new Error('still up'));
  await expect(auth.signOut()).rejects.toThrow('登出失敗，請稍後再試');
  expect({ state: auth.getState(), secrets: [...secrets] }).toEqual(before);
  // The tunnel is closed before the service is told, so a failed close leaves the session valid on
  // both sides.
  expect(service.requests('POST /api/v1/auth/logout')).toHaveLength(0);
  await auth.signOut();
  expect(auth.getState()).toMatchObject(SIGNED_OUT);
});

describe('during a sign-out', () => {
  it('takes the revocation of this device for its echo', async () => {
    const { auth, handleDeviceSessionRevoked } = await startSignedIn();
    // The notice arrives during each close of the sign-out. Were it taken for an end of its own, a
    // close for expiry or an alert would show up.
    mockCloseTunnel.mockImplementation(() => handleDeviceSessionRevoked('push_received'));
    await auth.signOut();
    expect([mockCloseTunnel.mock.calls, mockAlert.mock.calls.length]).toEqual([SIGN_OUT_CLOSES, 0]);
  });

  it('ends a session that expires, even when the sign-out fails', async () => {
    const { auth, tokenManager } = await startSignedIn();
    // The tokens are gone before the close fails, so there is no session left to keep. The
    // sign-out still rejects, and the expiry then ends the session with its own close.
    mockCloseTunnel.mockImplementationOnce(async () => {
      await tokenManager.clearTokenAndNotify();
      throw new Error('still up');
    });
    await expect(auth.signOut()).rejects.toThrow();
    await until(() => auth.getState().session === null);
    expect(mockCloseTunnel.mock.calls).toEqual([['explicit_logout'], [EXPIRED]]);
  });

  it('waits ten seconds for a service that does not answer, and still logs out this session, not the next', async () => {
    const { auth } = await startSignedIn();
    const { token, refreshToken } = auth.getState().session!;
    const asked: unknown[] = [];
    // Only now, because the sign-in before talks to the local service in real time.
    jest.useFakeTimers();
    setHttpFetch((url, { headers, body }) => {
      asked.push([new URL(url).pathname, headers['Authorization'], body]);
      return new Promise(() => undefined);
    });
    const leaving = auth.signOut();
    // Both requests share the ten seconds. The first uses them all, which leaves 0 ms for the
    // logout; the last 10 ms are a margin.
    await jest.advanceTimersByTimeAsync(10_010);
    await leaving;
    await auth.signInMember({ token: 'next', refreshToken: 'next' });
    // Five more minutes let late timers of the old requests fire while the next session stands.
    // None may ask again or touch the new tokens.
    await jest.advanceTimersByTimeAsync(300_000);
    jest.useRealTimers();
    expect(asked).toEqual([
      ['/api/v1/auth/push-tokens', `Bearer ${token}`, undefined],
      ['/api/v1/auth/logout', `Bearer ${token}`, expect.stringContaining(`"refreshToken":"${refreshToken}"`)],
    ]);
    expect([auth.getState().session?.token, secrets.get('member_token')]).toEqual(['next', 'next']);
  });
});

it('opens the sign-in when the stored session is revoked meanwhile', async () => {
  secrets.set('member_token', 'stored');
  const { auth, tokenManager } = startApp();
  // Not awaited, so that it falls into the time when the restore is still reading the store.
  void tokenManager.clearTokenAndNotify();
  await until(() => !auth.getState().isLoading);
  expect(auth.getState()).toMatchObject(SIGNED_OUT);
});

it('shows the sign-in only for as long as the stored session cannot be read', async () => {
  secrets.set('member_token', 'stored');
  // Makes reads of the secure store fail, though the token is still there. The session must come
  // back by itself once reading works, with no close of the tunnel.
  failing.add('get');
  const { auth } = startApp();
  await until(() => !auth.getState().isLoading);
  expect(auth.getState()).toMatchObject(SIGNED_OUT);
  failing.clear();
  await until(() => auth.getState().session !== null);
  expect([auth.getState().session?.token, mockCloseTunnel.mock.calls]).toEqual(['stored', []]);
});

it('ends no session for a notice that is about the one before', async () => {
  const { auth, tokenManager } = await startSignedIn();
  const { session } = auth.getState();
  // Sends the notice without clearing the tokens. As they still stand, it cannot be about this
  // session.
  tokenManager.notifyTokenExpired();
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect([auth.getState().session, mockCloseTunnel.mock.calls]).toEqual([session, []]);
});

it.each<[string, string, (app: ReturnType<typeof startApp>) => Promise<unknown>]>([
  ['signs out', 'explicit_logout', ({ auth }) => auth.signOut()],
  ['is revoked', EXPIRED, ({ handleDeviceSessionRevoked }) => handleDeviceSessionRevoked('member_auth_retry')],
])('lets go of a member who %s while the last sign-out still closes a late tunnel', async (_, reason, leave) => {
  const app = await startSignedIn();
  // The first close succeeds and the second never settles. The sign-out must resolve regardless,
  // and the next member's end must not queue behind it: its close is the third call, at index 2.
  mockCloseTunnel.mockResolvedValueOnce().mockImplementationOnce(() => new Promise(() => undefined));
  await app.auth.signOut();
  await app.auth.signInMember((await app.loginMember(SEEDED_MEMBER)).data);
  await leave(app);
  await until(() => app.auth.getState().session === null);
  expect([secrets.has('member_token'), mockCloseTunnel.mock.calls[2]]).toEqual([false, [reason]]);
});

it('leaves no moment for a connect between the last close of a sign-out and its end, and ends if that fails', async () => {
  const { auth } = await startSignedIn();
  const sessionsAtClose: unknown[] = [];
  // Records the session at the second close. It is already null there, so nothing could connect
  // with it afterwards, and the failure no longer stops the sign-out.
  mockCloseTunnel.mockResolvedValueOnce().mockImplementationOnce(async () => {
    sessionsAtClose.push(auth.getState().session);
    throw new Error('still up');
  });
  await auth.signOut();
  expect([sessionsAtClose, auth.getState()]).toMatchObject([[null], SIGNED_OUT]);
});

it('takes no sign-in without a token for one', async () => {
  const { auth } = startApp();
  // A refresh token alone makes no session.
  await expect(auth.signInMember({ refreshToken: 'alone' })).rejects.toThrow('登录失败，请稍后再试');
});
