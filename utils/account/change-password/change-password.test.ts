/*
 * Checks the password change in two parts: the input rules alone, as a table, and then the whole
 * flow against a simulated backend and device. Each case of the flow starts a new app, signs in,
 * arranges a fault or a session state, and runs the change. It then compares the kind of the
 * outcome with the number of requests that the routes received and with the tokens left in the
 * secure store. The request counts matter as much as the kinds, since they show what was sent
 * twice or not at all.
 */
import { pass, PASSWORD, settled, startAccountApp, type AccountApp } from '@/tests/fixtures/plain-account';
import { lock } from '@/tests/platform/biometrics';
import { secrets } from '@/tests/platform/secure-store';
import type { Fault } from '@/tools/service/faults';
import { declined, failed, REFUSALS, ROUTES } from '@/tools/service/plain';
import type * as Refresh from '@/utils/token-refresh';
import { validateChangePasswordInput } from './rules';

const NEW_PASSWORD = 'Changed2026';

// Several rows sit right at a limit. 'Abcde1😀' passes because the emoji counts as two UTF-16
// units, which makes eight. 'Aa1' padded to 27 characters is short enough but takes 3 + 24 × 3 =
// 75 bytes, over the 72 allowed.
it.each([
  ['Abcdefg1', null],
  ['Abcde1😀', null],
  ['', 'new_required'],
  ['\ufeffa', 'edge_whitespace'],
  ['a\0b', 'contains_nul'],
  ['Abcdefg1\ud83d', 'unpaired_surrogate'],
  ['Abcdef1', 'too_short'],
  ['Aa1'.padEnd(65, '密'), 'too_long'],
  ['Aa1'.padEnd(27, '密'), 'too_many_bytes'],
  ['Äbcdefg1', 'missing_upper'],
  ['ABCDEFG1', 'missing_lower'],
  ['Abcdefgh', 'missing_digit'],
])('judges the new password %j as %s', (newPassword, code) => {
  const input = { currentPassword: 'old', newPassword, confirmPassword: newPassword };
  expect(validateChangePasswordInput(input)).toBe(code);
  // A mismatch shows only when the new password itself passes; otherwise its own fault comes
  // first.
  expect(validateChangePasswordInput({ ...input, confirmPassword: 'other' })).toBe(code ?? 'confirm_mismatch');
  expect(validateChangePasswordInput({ ...input, currentPassword: '' })).toBe('current_required');
});

describe('a change of password', () => {
  let app: AccountApp;

  const change = (current: string = PASSWORD) => settled(app.auth.changePassword(current, NEW_PASSWORD)).then(({ kind }) => kind);
  const count = (route: string) => app.service.received(route).length;
  // The cases rely on this being the instance that the app uses, because a refresh has to find the
  // change's flight in it.
  const refresh = () => jest.requireActual<typeof Refresh>('@/utils/token-refresh');
  // Needs a sign-in before it, as it alters the first session that the backend holds.
  const needRelogin = () => void (app.plain.sessions.all()[0]!.deviceId = null);

  // The backend's latest session, the state in memory and the secure store must agree on one
  // refresh token.
  function expectNewestSession(): void {
    const { refreshToken } = app.plain.sessions.all().at(-1)!;
    expect([app.auth.getState().session?.refreshToken, secrets.get('refresh_token')]).toEqual([refreshToken, refreshToken]);
  }

  beforeEach(async () => void (app = await startAccountApp()));

  it('keeps the user signed in, turns a second change away, and answers a refresh that comes meanwhile', async () => {
    await app.signInAndEnable('legacy_refresh');
    app.service.faults.set(ROUTES.changePassword, { after: true, delayMs: 2_000 });
    const first = app.auth.changePassword(PASSWORD, NEW_PASSWORD);
    // One second into a reply that takes two, so the first change still holds the flag that makes
    // the second one busy.
    await pass(1_000);
    expect(await change()).toBe('busy');
    // The refresh joins the flight that the change occupies and is answered with the pair from its
    // reply, which is why the refresh route counts zero requests below.
    expect([await settled(refresh().tryRefreshToken()), (await settled(first)).kind]).toEqual(['refreshed', 'success']);
    expectNewestSession();
    expect([count(ROUTES.refresh), secrets.get('biometric_refresh_token')]).toEqual([0, secrets.get('refresh_token')]);
    await app.signIn('plain', NEW_PASSWORD);
  });

  it('names each refusal, sends nothing twice, and leaves the session and its renewal as they were', async () => {
    // The last rows are replies that leave the result open: a 200 whose code is not a known one, a
    // success without a refresh token, and no reply at all. The 200 that carries a relogin refusal
    // is judged by the code in its body.
    const cases: [Fault, string][] = [
      [REFUSALS.currentPasswordIncorrect, 'current_password_incorrect'],
      [REFUSALS.newPasswordInvalid, 'new_password_invalid'],
      [REFUSALS.newPasswordSame, 'new_password_same'],
      [REFUSALS.passwordChangeNotAllowed, 'generic_failure'],
      [failed(409, 'OTHER'), 'generic_failure'],
      [failed(403, 'OTHER'), 'session_invalid'],
      [{ status: 401, body: '<html>' }, 'session_invalid'],
      [{ ...REFUSALS.reloginRequired, status: 200 }, 'relogin_required'],
      [{ status: 429 }, 'rate_limited'],
      [REFUSALS.passwordChangeUnavailable, 'unavailable'],
      [{ status: 503 }, 'unknown'],
      [declined('', null, 404), 'unknown'],
      [declined('', { token: 'alone', refreshToken: '' }, 0), 'unknown'],
      [{ transport: 'stall' }, 'unknown'],
    ];
    await app.signIn();
    const kinds = [];
    for (const [fault] of cases) {
      app.service.faults.set(ROUTES.changePassword, fault);
      kinds.push(await change());
    }
    expect(kinds).toEqual(cases.map(([, kind]) => kind));
    // One request for each case: not even a 401 leads to a refresh or a repeat, and without quick
    // login enabled no unlock prompt appears.
    expect([count(ROUTES.changePassword), count(ROUTES.refresh), lock.prompts()]).toEqual([cases.length, 0, []]);
    // Long enough for the background renewal to come due, which shows that each failed change has
    // lifted its pause.
    await pass(55 * 60_000);
    expect(count(ROUTES.refresh)).toBe(1);
    expectNewestSession();
  });

  // The change wants 120 seconds of life in the token. With 150 left it goes straight out; with 90
  // a refresh comes first, and if that fails the change is not sent.
  it.each<[number, Fault, string, number]>([
    [150, {}, 'success', 0],
    [90, {}, 'success', 1],
    [90, declined('', null, 401), 'session_invalid', 1],
    [90, declined('', null, 500), 'precheck_failed', 1],
  ])('with %i s of the token left and the refresh answered %j is a %s', async (seconds, fault, kind, refreshes) => {
    // Set before the sign-in, so that the token issued there already has this life.
    app.plain.sessions.terms.lifeMs = seconds * 1000;
    await app.signIn();
    app.service.faults.set(ROUTES.refresh, fault);
    expect([await change(), count(ROUTES.refresh)]).toEqual([kind, refreshes]);
    expect(count(ROUTES.changePassword)).toBe(kind === 'success' ? 1 : 0);
  });

  it('gives up, unsent, when three refreshes in a row are in its way', async () => {
    await app.signIn();
    const fail = () => new Promise<Refresh.RefreshFlightResult>((end) => setTimeout(end, 500, { outcome: 'retryable' }));
    // The flights follow each other without a gap. Each of the change's three attempts waits for
    // one of them without running its own step, and then no attempt is left.
    const crowd = async () => {
      for (let n = 0; n < 3; n += 1) await refresh().withRefreshInFlightCoordination('other', fail);
    };
    void crowd();
    expect([await change(), count(ROUTES.changePassword)]).toEqual(['precheck_failed', 0]);
  });

  it.each([
    [PASSWORD, 'success'],
    ['wrong', 'current_password_incorrect'],
  ])('gets a fresh sign-in by the device when the backend wants one, and goes on with it (%s)', async (current, kind) => {
    await app.signInAndEnable();
    needRelogin();
    // Two requests: the first is refused for want of a fresh sign-in, the second follows the
    // redeem. With the wrong password the second is refused too, but the session is already the
    // redeemed one and has to be kept.
    expect([await change(current), count(ROUTES.changePassword)]).toEqual([kind, 2]);
    expectNewestSession();
    expect(secrets.get('biometric_refresh_token')).toContain(app.plain.quickLogin.live()[0]!.secret);
  });

  // Quick login is turned off only when the redeem fails for good, as with the replay. After a
  // timeout the credential may still be valid, so it stays; a cancelled prompt never gets as far
  // as a redeem.
  it.each([
    ['the prompt is cancelled', () => lock.answerNext('user_cancel'), 0, true],
    ['the redeem times out', () => app.service.faults.set(ROUTES.quickRedeem, { transport: 'stall' }), 1, true],
    ['the credential is a replay', () => app.plain.quickLogin.useElsewhere(), 1, false],
  ])('still wants the fresh sign-in when %s', async (_, arrange, redeems, staysOn) => {
    await app.signInAndEnable();
    needRelogin();
    arrange();
    expect([await change(), count(ROUTES.quickRedeem)]).toEqual(['relogin_required', redeems]);
    expect(app.auth.getState().biometricEnabled).toBe(staysOn);
    expectNewestSession();
  });

  // The circle to avoid: the migration, answered 401, wants a refresh, the refresh waits for the
  // change, and the recovery inside the change waits for the migration.
  it('does not lock with a migration that needs the token renewed', async () => {
    await app.signInAndEnable('legacy_refresh');
    await pass(300_000);
    app.plain.quickLogin.config.isOffered = true;
    app.service.faults.set(ROUTES.quickIssue, { status: 401, delayMs: 1_000, times: 1 });
    app.service.faults.set(ROUTES.changePassword, { ...REFUSALS.reloginRequired, times: 1 });
    await app.signIn();
    expect(await change()).toBe('success');
  });
});
