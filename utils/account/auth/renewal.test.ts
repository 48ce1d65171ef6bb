/*
 * Runs the account app on a simulated clock to check that tokens are renewed in time, once, and
 * never after a sign-out. A token lives for an hour by default and its renewal is due five minutes
 * before the end. Several parts of the app can renew: the timer, a refused request, the check
 * before a connect and an expiry notice. The tests let them take turns, collide, or be cut off by
 * a sign-out, then compare screens, secure store and backend. The last two cover what may be
 * logged and the brand with members.
 */
import { makeJwt } from '@/tests/fixtures/jwt';
import { pass, PASSWORD, settled, startAccountApp, type AccountApp } from '@/tests/fixtures/plain-account';
import { lock } from '@/tests/platform/biometrics';
import { contents } from '@/tests/platform/files';
import { stored } from '@/tests/platform/key-value';
import { secrets } from '@/tests/platform/secure-store';
import { declined, ROUTES } from '@/tools/service/plain';
import type * as ApiInterceptor from '@/utils/api-interceptor';
import type * as Connection from '@/utils/connection-manager';
import type * as Tokens from '@/utils/credentials/token-manager';

const MINUTE = 60_000;
const NEW_PASSWORD = 'Changed2026';

let app: AccountApp;

const refreshes = () => app.service.received(ROUTES.refresh).length;
const connection = () => jest.requireActual<typeof Connection>('@/utils/connection-manager').connectionManager;
const tokens = () => jest.requireActual<typeof Tokens>('@/utils/credentials/token-manager').tokenManager;

/**
 * Any request with a token would do: it serves to meet a 401. The route constant starts with the
 * method, which is cut off to get the path.
 */
function askTier(): Promise<unknown> {
  const { apiFetch } = jest.requireActual<typeof ApiInterceptor>('@/utils/api-interceptor');
  return apiFetch(ROUTES.tier.replace('GET ', ''), undefined, { method: 'GET', silent: true });
}

/** The screens, the store and the backend hold one and the same pair. */
function expectOneSession(): void {
  // The newest session on the backend is the measure. Zero replays means that no spent refresh
  // token was presented a second time.
  const { refreshToken } = app.plain.sessions.all().at(-1)!;
  expect(app.auth.getState().session).toMatchObject({ token: secrets.get('auth_token'), refreshToken });
  expect([secrets.get('refresh_token'), app.plain.sessions.replays()]).toEqual([refreshToken, 0]);
}

beforeEach(async () => void (app = await startAccountApp()));

it('renews five minutes before the end, every half minute while that fails, and again for the next token', async () => {
  await app.signInAndEnable('legacy_refresh');
  app.service.faults.set(ROUTES.refresh, { status: 500, times: 2 });
  const counts = [];
  // The steps end at 54:58, 55:01, 55:31, 56:01, 110:01 and 111:01. Requests go out at about 55:00
  // and 55:30, which fail, and 56:00, which succeeds; the new token is then due 55 minutes later,
  // at about 111:00.
  for (const ms of [55 * MINUTE - 2_000, 3_000, 30_000, 30_000, 54 * MINUTE, MINUTE]) counts.push(await pass(ms).then(refreshes));
  expect(counts).toEqual([0, 1, 2, 3, 3, 4]);
  expectOneSession();
  // The credential followed the renewed refresh token without asking the user again: the one
  // prompt is from switching quick sign-in on.
  expect([secrets.get('biometric_refresh_token'), lock.prompts().length]).toEqual([secrets.get('refresh_token'), 1]);
});

// The minutes place the clock before the renewal is due, inside the last five minutes, and past
// the end of the token.
it.each([
  ['a refused request', 30, () => (app.plain.sessions.expireAccessTokens(), askTier())],
  ['the check before a connect', 56, () => connection().ensureFreshAccessToken({ reason: 'pre_reconnect' })],
  ['an expiry notice', 61, () => tokens().getToken()],
])('follows a token that %s has renewed', async (_, minutesAsleep, renew) => {
  await app.signInAndEnable('legacy_refresh');
  // Moves the clock without running timers, as when the phone has slept, so that the renewal comes
  // from the call under test and not from the timer.
  jest.setSystemTime(Date.now() + minutesAsleep * MINUTE);
  await settled<unknown>(renew());
  expectOneSession();
  expect(secrets.get('biometric_refresh_token')).toBe(secrets.get('refresh_token'));
  // The timer has to be set anew from the renewed token. Nothing more is sent for 54 minutes, and
  // the second request falls within the next two.
  expect([await pass(54 * MINUTE).then(refreshes), await pass(2 * MINUTE).then(refreshes)]).toEqual([1, 2]);
});

// The first row starts the app's listening and stops it at once; the second has a sign-out fail
// because the tunnel does not close. In neither may the renewal timer stay stopped.
it.each<[string, () => Promise<unknown>]>([
  ['without a screen', async () => app.auth.start()()],
  ['after a sign-out that failed', () => app.auth.signOut().catch(() => undefined)],
])('goes on renewing %s', async (_, begin) => {
  await app.signIn();
  app.closeTunnel.mockRejectedValueOnce(new Error('still up'));
  await settled(begin());
  expect(await pass(56 * MINUTE).then(refreshes)).toBe(1);
  expectOneSession();
});

it('ends the sign-in once when the backend refuses the renewal, and withdraws the offer', async () => {
  await app.signIn();
  app.service.faults.set(ROUTES.refresh, declined('', null, 401));
  await pass(120 * MINUTE);
  expect(app.auth.getState()).toMatchObject({ session: null, pendingBiometricEnablePromptRefreshToken: null });
  // Two hours pass, yet the tunnel is closed once and no request follows the second: the end of
  // the session also ends the attempts.
  expect([app.closeTunnel.mock.calls, refreshes()]).toEqual([[['token_expired_invalid_refresh']], 2]);
});

describe('while a renewal is on its way', () => {
  beforeEach(async () => {
    await app.signIn();
    // The reply is held back for five seconds, so each test below begins with the timer's renewal
    // still unanswered.
    app.service.faults.set(ROUTES.refresh, { after: true, delayMs: 5_000 });
    await pass(55 * MINUTE);
    expect(refreshes()).toBe(1);
  });

  it('a 401, a connect ticket, an expiry notice and a change of password spend the refresh token once', async () => {
    // Later tokens live for 30 minutes, so their renewal is due after 25. That is why the last
    // step waits 26 minutes for the second request.
    app.plain.sessions.terms.lifeMs = 30 * MINUTE;
    jest.setSystemTime(Date.now() + 1_000); // Now the ticket finds too little of the token left.
    app.service.faults.set(ROUTES.tier, { status: 401, times: 1 });
    const others = Promise.all([askTier(), connection().issueConnectTicket(app.plain.users.named('plain').id, 201)]);
    // Comes while the other requests are open; each of them wants a fresh token, and they must
    // share the renewal already under way instead of sending the same refresh token again.
    tokens().notifyTokenExpired();
    const [, outcome] = await settled(Promise.all([others, app.auth.changePassword(PASSWORD, NEW_PASSWORD)]));
    expect([outcome.kind, refreshes()]).toEqual(['success', 1]);
    expectOneSession();
    expect(await pass(26 * MINUTE).then(refreshes)).toBe(2);
  });

  it('a sign-out stops it for good', async () => {
    await settled(app.auth.signOut());
    await pass(120 * MINUTE);
    // The open request is aborted, and two hours later there has been no other.
    expect([app.auth.getState().session, refreshes(), app.service.aborted(ROUTES.refresh).length]).toEqual([null, 1, 1]);
  });
});

it.each<[string, () => Promise<unknown>]>([
  ['a 401', async () => (app.plain.sessions.expireAccessTokens(), askTier())],
  ['the check before a connect', () => connection().ensureFreshAccessToken({ reason: 'pre_reconnect' })],
  ['an expiry notice', async () => tokens().notifyTokenExpired()],
  ['a change of password with its recovery', () => app.auth.changePassword(PASSWORD, NEW_PASSWORD)],
  ['a switch-off and a switch-on', () => app.auth.toggleBiometric(false).then(() => app.auth.toggleBiometric(true))],
])('leaves no token and no live credential after a sign-out at every wait of %s', async (_, begin) => {
  // Four minutes is less than the five-minute lead, so a token counts as due for renewal from the
  // start.
  app.plain.sessions.terms.lifeMs = 4 * MINUTE;
  const user = app.plain.users.named('plain');
  const { passwordHash } = user;
  // Nine sign-outs, from 0 to 2000 ms. With replies held for 400 ms and the prompt for 1100, they
  // fall into different waits: the one at 250 comes before the first reply, the one at 500 after
  // it.
  for (let signOutAt = 0; signOutAt <= 2_000; signOutAt += 250) {
    // An earlier round may have changed the password, and the sign-in below needs the first one.
    user.passwordHash = passwordHash;
    app.service.faults.clear();
    await app.signInAndEnable();
    app.plain.sessions.all().at(-1)!.deviceId = null;
    app.service.faults.set('/*', { after: true, delayMs: 400 });
    lock.answerNext(new Promise((resolve) => setTimeout(resolve, 1_100, 'ok')));
    // Work cut off by the sign-out may well fail; what counts is only what it leaves behind.
    const work = begin().catch(() => undefined);
    await pass(signOutAt);
    await settled(app.auth.signOut());
    await settled(work);
    // Gives stragglers a minute to write something they should not.
    await pass(MINUTE);
    const left = { signOutAt, session: app.auth.getState().session, live: app.plain.quickLogin.live(), keys: [...secrets.keys()] };
    // The offset is in both objects so that a failed comparison shows which moment broke.
    expect(left).toEqual({ signOutAt, session: null, live: [], keys: ['vpn578_login_device_binding'] });
  }
});

it('tells no password, secret or refresh token to the log, the console or the key-value store', async () => {
  const spies = (['log', 'info', 'warn', 'error'] as const).map((method) => jest.spyOn(console, method).mockImplementation());
  await app.signInAndEnable();
  await pass(56 * MINUTE);
  app.plain.sessions.all()[0]!.deviceId = null;
  await settled(app.auth.changePassword(PASSWORD, NEW_PASSWORD));
  // The password has just been changed, so the old one is refused; failures are logged as well and
  // must not give it away.
  await expect(app.signIn()).rejects.toThrow();
  await settled(app.auth.signInBiometric());
  app.plain.quickLogin.useElsewhere();
  await expect(settled(app.auth.signInBiometric())).rejects.toThrow();
  await settled(app.auth.signOut());
  await pass(MINUTE);

  const files = [...contents.values()].map((bytes) => new TextDecoder().decode(bytes));
  const told = JSON.stringify([files, [...stored], spies.map((spy) => spy.mock.calls), app.fired('sprint55-quick-login-outcome')]);
  // Collects the secrets from the requests and replies themselves: a member such as
  // "newPassword":"Changed2026" yields Changed2026. A secret of a new kind is covered if its name
  // fits the pattern.
  const members = JSON.stringify(app.service.bodies).matchAll(/"(?:\w*password|secret|\w*token)":"([^"]+)"/gi);
  const sent = [...members].map(([, value]) => value!);
  // Makes sure the harvest found something. With an empty list the last check would pass without
  // testing anything.
  expect(sent).toEqual(expect.arrayContaining([PASSWORD, NEW_PASSWORD, expect.stringMatching(/^[a-z]{3}_[0-9a-f]{64}$/)]));
  expect(files.join()).toMatch(/\[ChangePassword\] outcome.*recovered.*quick_login/);
  expect(sent.filter((secret) => told.includes(secret))).toEqual([]);
});

it("does nothing of all this on the members' brand", async () => {
  app = await startAccountApp('veltrane');
  const { auth, service } = app;
  // This token ends after ten minutes, yet the two hours below bring no request, no prompt and no
  // closed tunnel: the timer leaves a member's session alone.
  await auth.signInMember({ token: makeJwt({ exp: Date.now() / 1000 + 600 }), refreshToken: 'kept' });
  await expect(auth.toggleBiometric(true)).rejects.toThrow('請先重新登入後再啟用快速登入');
  await expect(auth.signInBiometric()).rejects.toThrow('快速登入已失效，請重新登入');
  expect(await auth.changePassword(PASSWORD, NEW_PASSWORD)).toEqual({ kind: 'not_supported' });
  await pass(120 * MINUTE);
  expect([service.requests, lock.prompts(), app.closeTunnel.mock.calls]).toEqual([[], [], []]);
  expect(auth.getState()).toMatchObject({ session: { refreshToken: 'kept' }, biometricAvailable: true, biometricEnabled: false });
});
