/*
 * Drives the whole account app against a simulated backend, lock and secure store to pin down
 * quick sign-in. The tests run through three situations: a plain password sign-in, a credential of
 * the device that is replaced at each use, and the older kind, where the refresh token itself is
 * the credential. Most checks compare three places that have to agree: the state shown to the
 * screens, the phone's secure store and the backend's list of live credentials. Time is simulated,
 * so a session is lost by moving the clock past its renewal.
 */
import { pass, PUSH_TOKEN, settled, startAccountApp, type AccountApp } from '@/tests/fixtures/plain-account';
import { lock } from '@/tests/platform/biometrics';
import { native } from '@/tests/platform/native-modules';
import { failing, secrets, secureStore } from '@/tests/platform/secure-store';
import type { Fault } from '@/tools/service/faults';
import { declined, failed, REFUSALS, ROUTES } from '@/tools/service/plain';

const CREDENTIAL = 'biometric_refresh_token';
const BINDING = 'vpn578_login_device_binding';

let app: AccountApp;

const signOut = () => settled(app.auth.signOut());
const signInQuickly = () => settled(app.auth.signInBiometric());
/**
 * The flag on the screens and the stored credential, read together because they must not drift
 * apart.
 */
const isOn = () => [app.auth.getState().biometricEnabled, secrets.has(CREDENTIAL)];
const lastOutcome = () => app.fired('sprint55-quick-login-outcome').at(-1);

/** The session ends without a sign-out, so that the quick sign-in stays. */
async function loseSession(): Promise<void> {
  app.plain.sessions.revokeAll();
  // The renewal is due after 55 minutes. At 56 it has met the revoked session and been refused,
  // which ends the sign-in on the phone.
  await pass(56 * 60_000);
  expect(app.auth.getState().session).toBeNull();
}

beforeEach(async () => void (app = await startAccountApp()));

describe('a sign-in by password', () => {
  // The first two ids differ only in the case of their letters; the upper-case one is held back as
  // a format mismatch, yet the sign-in itself succeeds in each row.
  it.each([
    ['android-0b0f5c5e-7d0c-4d7e-9a43-1c2d3e4f5a6b', 'sent'],
    ['android-0B0F5C5E-7D0C-4D7E-9A43-1C2D3E4F5A6B', 'not_sent_format_mismatch'],
    ['', 'not_sent_unavailable'],
  ])('with the device id "%s" is recorded as %s, and prepares the offer', async (deviceId, record) => {
    native.deviceManager = { getDeviceId: async () => deviceId };
    await app.signIn();
    const { deviceId: bound, refreshToken } = app.plain.sessions.all()[0]!;
    // The backend knows the device id only if it was sent; otherwise its session has null there.
    expect([bound, secrets.get(BINDING)]).toEqual([record === 'sent' ? deviceId : null, record]);
    expect(app.auth.getState()).toMatchObject({ biometricAvailable: true, pendingBiometricEnablePromptRefreshToken: refreshToken });
  });

  it("keeps the user's own quick sign-in, and wipes that of another", async () => {
    await app.signInAndEnable('legacy_refresh');
    await signOut();
    await app.signIn();
    expect(isOn()).toEqual([true, true]);
    await signOut();
    // A different user name is what triggers the wipe: the same user signing in again above kept
    // both the flag and the credential.
    await app.signIn('daily');
    expect(isOn()).toEqual([false, false]);
  });
});

it.each(['device', 'legacy_refresh'] as const)('a quick sign-in (%s) tells the backend where the phone is reached', async (kind) => {
  await app.signInAndEnable(kind);
  // A sign-out revokes a device credential, so that kind has to lose its session instead. The
  // older kind outlives a sign-out.
  await (kind === 'device' ? loseSession() : signOut());
  app.allowPush();
  await signInQuickly();
  expect(app.plain.users.named('plain').pushToken).toBe(PUSH_TOKEN);
});

describe('with a credential of the device', () => {
  beforeEach(() => app.signInAndEnable());

  it('signs in again and again, each time with the successor', async () => {
    // Two rounds are needed: the second succeeds only if the first stored the successor in place
    // of the spent secret.
    for (const generation of [1, 2]) {
      await loseSession();
      await signInQuickly();
      // The backend has exactly one live credential, and its secret is the one on the phone. A
      // mismatch would lock the user out of the next quick sign-in.
      expect(app.plain.quickLogin.live()).toMatchObject([{ generation, secret: JSON.parse(secrets.get(CREDENTIAL)!).secret }]);
      expect(app.auth.getState().session?.refreshToken).toBe(app.plain.sessions.all().at(-1)?.refreshToken);
    }
    expect(secrets.get(BINDING)).toBe('quick_login');
    expect(lastOutcome()).toMatchObject({ outcome: 'success', biometric_type: 'fingerprint', fallback_shown: false });
  });

  const DEAD = '登入憑證已過期或已撤銷，請重新登入';
  const LATER = '快速登入服務暫時無法使用，請稍後再試';
  // Returns a function, so the fault is set when the test arranges it, not while the table is
  // being built.
  const answer = (fault: Fault) => () => void app.service.faults.set(ROUTES.quickRedeem, fault);
  const sameCredential = () => {
    // The credential in this reply is the one the phone already holds, so it cannot count as a
    // successor even though the reply reports success.
    const data = { token: 't', refreshToken: 'r', expiresIn: 1, credential: JSON.parse(secrets.get(CREDENTIAL)!) };
    answer({ body: { code: 0, msg: '', data } })();
  };

  // The last column tells whether quick sign-in stays on. It goes off when the backend rejects the
  // credential in its own envelope or the local item is unusable; a 401 with another code, a lost
  // reply or a cancelled prompt leaves it on for another try.
  it.each([
    ['a replay', () => app.plain.quickLogin.useElsewhere(), DEAD, 'server_rejected', false],
    ['a refusal in the envelope', answer({ ...REFUSALS.quickLoginInvalid, status: 200 }), DEAD, 'server_rejected', false],
    ['another 401', answer(failed(401, 'OTHER')), LATER, 'fallback_shown', true],
    ['no reply', answer({ transport: 'reset' }), LATER, 'fallback_shown', true],
    ['a successor that is none', sameCredential, LATER, 'fallback_shown', true],
    ['a cancelled prompt', () => lock.answerNext('user_cancel'), '快速登入未完成，請再試一次或使用密碼登入', 'biometric_fail', true],
    ['an empty item', () => secrets.set(CREDENTIAL, ''), '快速登入已失效，請重新登入', 'local_credential_missing', false],
  ])('lets nobody in after %s', async (_, arrange, text, outcome, staysOn) => {
    // The session goes first, so that the arranged fault meets the quick sign-in and not the
    // renewal before it.
    await loseSession();
    arrange();
    await expect(signInQuickly()).rejects.toThrow(text);
    expect([app.auth.getState().session, isOn(), lastOutcome()]).toMatchObject([null, [staysOn, staysOn], { outcome }]);
  });

  it('signs in though the successor cannot be stored, and revokes it', async () => {
    await loseSession();
    const { set } = secureStore;
    jest.spyOn(secureStore, 'set').mockImplementation(async (key, value) => {
      // Only the credential's own key fails; the tokens of the new session still have to be
      // stored.
      if (key === CREDENTIAL) throw new Error('locked');
      await set(key, value);
    });
    await signInQuickly();
    // The user is in, but quick sign-in is off on both sides: without the revoke, the backend
    // would keep a live credential that no phone holds.
    expect([app.auth.getState().session !== null, isOn(), app.plain.quickLogin.live()]).toEqual([true, [false, false], []]);
  });

  it('refuses a sign-out while the revoke fails, with tunnel, tokens and renewal untouched', async () => {
    const mend = app.service.faults.set(ROUTES.quickRevoke, { status: 500 });
    await expect(signOut()).rejects.toThrow('Quick-login credential revoke failed');
    await expect(settled(app.auth.toggleBiometric(false))).rejects.toThrow('Pending quick-login credential revoke failed');
    await pass(56 * 60_000);
    // The failed sign-out must change nothing. The tunnel was not closed, and the single refresh
    // shows that the renewal timer still ran at 55 minutes.
    expect([app.closeTunnel.mock.calls, isOn(), app.service.received(ROUTES.refresh).length]).toEqual([[], [true, true], 1]);

    mend();
    // By the time of the second attempt the access token may be dead, and the sign-out has to get
    // through all the same.
    app.plain.sessions.expireAccessTokens();
    await signOut();
    expect([app.plain.quickLogin.live(), app.plain.sessions.all(), isOn()]).toEqual([[], [], [false, false]]);
    // The record of the device binding is the one key that outlives a sign-out.
    expect([...secrets.keys()]).toEqual([BINDING]);
  });

  it('keeps showing the switch as it was while its flag cannot be read', async () => {
    failing.add('get');
    await app.auth.syncBiometricEnabledSnapshot();
    expect(app.auth.getState().biometricEnabled).toBe(true);
  });
});

describe('with the refresh token for a credential', () => {
  beforeEach(async () => {
    await app.signInAndEnable('legacy_refresh');
    await signOut();
  });

  it('sends no logout, signs in afterwards, and moves to a credential of the device once there are any', async () => {
    // Here the credential is the session's refresh token, so the sign-out removes it from its
    // usual key without sending the backend a logout.
    expect([app.service.received(ROUTES.logout), secrets.has('refresh_token')]).toEqual([[], false]);
    app.plain.quickLogin.config.isOffered = true;
    await signInQuickly();
    // The backend's "unsupported" still counts.
    expect([secrets.get(CREDENTIAL), secrets.get(BINDING)]).toEqual([secrets.get('refresh_token'), 'unknown']);
    await signOut();
    // After these five minutes the backend is asked again whether it offers device credentials,
    // and the second sign-in moves over.
    await pass(300_000);
    await signInQuickly();
    expect(app.plain.quickLogin.live()).toMatchObject([{ secret: JSON.parse(secrets.get(CREDENTIAL)!).secret }]);
  });

  // Both rows carry 401, but only the one in the reply's envelope switches quick sign-in off; the
  // bare HTTP status keeps it for another try.
  it.each([
    ['its own refusal', declined('', null, 401), '登入憑證已過期，請重新登入', false],
    ['a bare HTTP 401', { status: 401 }, 'HTTP 错误: 401', true],
  ])("takes the backend's word only: %s", async (_, fault, text, staysOn) => {
    app.service.faults.set(ROUTES.refresh, fault);
    await expect(signInQuickly()).rejects.toThrow(text);
    expect(isOn()).toEqual([staysOn, staysOn]);
  });
});
