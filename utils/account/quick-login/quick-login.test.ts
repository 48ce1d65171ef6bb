/*
 * Exercises quick sign-in against a simulated backend, lock and secure store, and checks both what
 * the store holds afterwards and which credentials are still live at the backend. Each test starts
 * an app and signs in, then sets faults by route, queues answers of the lock or hooks into a
 * single store call to bring about a failure or a race. The refresh token is the word 'kept' or
 * 'newer', so a glance at the credential item tells whose write won.
 */
import { pass, settled, startAccountApp, type AccountApp } from '@/tests/fixtures/plain-account';
import { lock } from '@/tests/platform/biometrics';
import { secrets, secureStore } from '@/tests/platform/secure-store';
import { declined, ROUTES } from '@/tools/service/plain';
import type * as Prompt from '@/utils/notices/prompt';
import type * as Toast from '@/utils/notices/toast';
import { parseSerializedDeviceQuickLoginCredential } from './credential';

/**
 * These repeat the literal store keys: values on installed phones lie under them, so a renamed key
 * has to fail here.
 */
const CREDENTIAL = 'biometric_refresh_token';
const METADATA = 'biometric_credential_metadata_v2';
const LOCK = '指紋或裝置驗證';

let app: AccountApp;

/**
 * Null when nothing is stored, and also when the item is a plain refresh token such as 'kept'.
 */
const held = () => parseSerializedDeviceQuickLoginCredential(secrets.get(CREDENTIAL) ?? null);
const enable = () => settled(app.quickLogin.verifyAndEnableBiometric('kept'));

/** Runs `before` in front of the store's next write or removal of this item. */
function beforeNext(operation: 'set' | 'delete', item: string, before: () => unknown): void {
  const original = secureStore[operation] as (...values: unknown[]) => Promise<void>;
  const spy = jest.spyOn(secureStore, operation).mockImplementation(async (...values: unknown[]) => {
    if (values[0] === item) {
      // The spy goes before the hook runs, so store calls that the hook starts are not caught
      // again. If the hook throws, the original is never called and the item stays as it was.
      spy.mockRestore();
      before();
    }
    return original(...values);
  });
}

function refuse(): never {
  throw new Error('locked');
}

beforeEach(async () => {
  app = await startAccountApp();
  await app.signIn();
});

it('takes only a whole credential for one', async () => {
  await enable();
  const credential = JSON.parse(secrets.get(CREDENTIAL)!);
  const parse = (change: object) => parseSerializedDeviceQuickLoginCredential(JSON.stringify({ ...credential, ...change }));
  // Each entry spoils one thing in a credential that otherwise parses. 2 ** 53 is the first
  // integer above Number.MAX_SAFE_INTEGER.
  const breaks = [
    { kind: 'other' },
    { version: 2 },
    { credentialId: 'c' },
    { secret: credential.secret.slice(0, -1) },
    { generation: -1 },
    { generation: 2 ** 53 },
    { expiresAt: 'soon' },
    { platform: 'ios' },
    { storageStrategy: 'ios_keychain_biometry_current_set' },
    { padding: 'x'.repeat(2_048) },
  ];
  // The filter keeps the changes that still parsed, so a failure prints the culprit.
  expect(breaks.filter(parse)).toEqual([]);
  // An unknown field is dropped rather than refused, so the padding above fails for its length and
  // not for its name.
  expect({ kind: 'device', ...parse({ extra: 1 }) }).toEqual(credential);
});

describe('an enable', () => {
  it('keeps the refresh token while the backend is in trouble, and asks again the next time', async () => {
    const unknownVersion = declined('', { supported: true, version: 2, rotation: 'rolling_single_use' }, 0);
    // The fault holds for one call, so the second enable finds the backend in order and gets a
    // device credential.
    app.service.faults.set(ROUTES.quickCapability, { ...unknownVersion, times: 1 });
    await enable();
    expect([secrets.get(CREDENTIAL), secrets.get(METADATA)]).toEqual(['kept', '{"kind":"legacy_refresh","version":1}']);
    await enable();
    expect(held()).not.toBeNull();
  });

  it('keeps nothing of a session that ended while the question of a retry stood open', async () => {
    app.plain.sessions.revokeAll();
    await pass(56 * 60_000);
    // Unlike a backend in trouble, an ended session must not even leave the refresh token behind.
    expect([await enable(), secrets.has(CREDENTIAL)]).toEqual([false, false]);
  });

  it("binds the credential to this device, whichever one the backend's reply names", async () => {
    await enable();
    const own = held();
    app.service.faults.set(ROUTES.quickIssue, declined('', { ...own, generation: 7, deviceId: 'other', platform: 'ios' }, 0));
    await enable();
    // Generation 7 shows that the reply was used, while the device and platform stay this phone's
    // own.
    expect(held()).toEqual({ ...own, generation: 7 });
  });

  // These are the two steps of describeCredential, both of which come after the secret has been
  // written, so there is something to undo.
  it.each([
    ['set', METADATA],
    ['delete', 'biometric_rebind_required_v1'],
  ] as const)('that fails to %s %s leaves nothing, here or at the backend', async (operation, item) => {
    beforeNext(operation, item, refuse);
    expect([await enable(), app.quickLogin.consumeLastQuickLoginEnableFailure()]).toEqual([false, 'storage_failed']);
    expect([CREDENTIAL, METADATA, 'biometric_enabled', 'biometric_bound_username'].filter((key) => secrets.has(key))).toEqual([]);
    // The one issue request shows that the backend did hand out a credential, so an empty live
    // list means that it was revoked.
    expect([app.service.received(ROUTES.quickIssue).length, app.plain.quickLogin.live()]).toEqual([1, []]);
  });
});

describe('the offer', () => {
  const OFFER = `這次登入已完成。現在完成一次${LOCK}驗證後，下次可直接用${LOCK}快速登入。`;
  const RETRY = `${LOCK}驗證未通過，要重試嗎？`;
  const NOT_ENABLED = `${LOCK}驗證未通過，快速登入未啟用`;

  /** Resolves to all that the user has read; a "!" ticks the box. */
  async function offer(...answers: string[]): Promise<string[]> {
    const read: string[] = [];
    jest.requireActual<typeof Toast>('@/utils/notices/toast').setGlobalToastManager((text) => read.push(text));
    jest.requireActual<typeof Prompt>('@/utils/notices/prompt').setGlobalPromptManager(({ request, settle }) => {
      // Once the answers run out a prompt is dismissed, so a bare offer() tests whether one
      // appears at all.
      const answer = answers.shift() ?? 'dismiss';
      read.push(request.message);
      settle({ actionKey: answer.replace('!', ''), checkboxChecked: answer.endsWith('!') });
    });
    await settled(app.quickLogin.promptEnableBiometric('kept'));
    return read;
  }

  // The columns are the user's answers, the lock's results, the texts read and whether a device
  // credential is held. A lock without queued results passes. In the last row three failed
  // attempts have two questions between them, and both closing toasts follow.
  it.each([
    [['enable'], [], [OFFER], true],
    [['enable'], ['user_cancel'], [OFFER, NOT_ENABLED], false],
    [['enable', 'retry'], ['throws'], [OFFER, RETRY], true],
    [['enable', 'cancel'], ['lockout'], [OFFER, RETRY, NOT_ENABLED], false],
    [['enable', 'retry', 'retry'], ['no', 'no', 'no'], [OFFER, RETRY, RETRY, `${LOCK}驗證失敗次數過多，請稍後再試`, NOT_ENABLED], false],
  ])('answered %j, with the lock saying %j', async (answers, checks, texts, isOn) => {
    lock.answerNext(...checks);
    expect([await offer(...answers), held() !== null]).toEqual([texts, isOn]);
    // None of these rows stores a refusal, so the offer returns wherever the enable did not
    // succeed.
    expect(await offer()).toEqual(isOn ? [] : [OFFER]);
  });

  it('comes no more after a ticked refusal, until quick sign-in has been on', async () => {
    // A tick without a refusal and a refusal without a tick store nothing, so the third call still
    // shows the offer.
    expect([await offer('dismiss!'), await offer('decline'), await offer('decline!')]).toEqual([[OFFER], [OFFER], [OFFER]]);
    expect(await offer()).toEqual([]);
    await enable();
    await app.quickLogin.disableBiometric();
    expect(await offer()).toEqual([OFFER]);
  });

  it('stays away without a lock, and while the flag cannot be read', async () => {
    lock.enrol('none');
    expect(await offer()).toEqual([]);
    // A device credential alone counts as a lock; with no biometric kinds, the texts use the
    // general name.
    lock.enrol('device-credential', []);
    // Every read has to fail, since getBiometricEnabledState tries twice before it answers null.
    const get = jest.spyOn(secureStore, 'get').mockRejectedValue(new Error('locked'));
    expect(await offer()).toEqual([]);
    get.mockRestore();
    expect(await offer()).toEqual([OFFER.replaceAll(LOCK, '裝置驗證')]);
  });
});

describe('the writes of the credential', () => {
  it('never put a refresh token over a credential of the device, even one without its metadata', async () => {
    await enable();
    const before = Object.fromEntries(secrets);
    await app.quickLogin.syncProtectedBiometricRefreshToken('newer', false);
    // The first sync stops at the metadata. Without it, the second has to recognise the credential
    // itself and write the metadata back, which makes the whole store equal again.
    secrets.delete(METADATA);
    await app.quickLogin.syncProtectedBiometricRefreshToken('newer', false);
    expect(Object.fromEntries(secrets)).toEqual(before);
  });

  it('give way to a disable that begins after them', async () => {
    await enable();
    const rotation = app.quickLogin.storeRotatedDeviceQuickLoginCredential(held()!);
    // The rotation is not awaited yet, so the disable starts a new generation while that write is
    // still under way.
    void app.quickLogin.disableBiometric();
    await expect(settled(rotation)).rejects.toThrow('Protected credential operation superseded');
    expect(secrets.has(CREDENTIAL)).toBe(false);
  });
});

describe('a migration', () => {
  const migrate = () => app.quickLogin.migrateProtectedBiometricCredentialIfNeeded();
  const sync = () => void app.quickLogin.syncProtectedBiometricRefreshToken('newer', false);

  beforeEach(async () => {
    // A failing issue route makes the enable fall back to the refresh token, which gives the
    // migration something to trade.
    app.service.faults.set(ROUTES.quickIssue, { status: 500 });
    await enable();
    expect(secrets.get(CREDENTIAL)).toBe('kept');
    // The delay keeps the migration waiting for its reply, so a test can act in between.
    app.service.faults.set(ROUTES.quickIssue, { after: true, delayMs: 1_000 });
  });

  it('runs once for all callers, and keeps the credential that it has written against a later write', async () => {
    // The sync is queued after the last check for a later write. Only a new generation could stop
    // the migration now, so it adds its metadata, and the sync then finds a device credential and
    // leaves it.
    beforeNext('set', CREDENTIAL, sync);
    await settled(Promise.all([migrate(), migrate()]));
    expect(app.plain.quickLogin.live()).toMatchObject([{ secret: held()?.secret }]);
    expect(secrets.get(METADATA)).toContain(held()?.credentialId);
  });

  it('revokes its credential when a later write comes before its own', async () => {
    const migration = migrate();
    await pass();
    // This read is the enabled flag inside writeDeviceSecret, between its two checks. The sync
    // queued there makes the second check throw before the secret is written.
    jest.spyOn(secureStore, 'get').mockImplementationOnce(async () => (sync(), 'true'));
    await settled(migration);
    expect([secrets.get(CREDENTIAL), app.plain.quickLogin.live()]).toEqual(['newer', []]);
  });

  it('owes the revoke when quick sign-in was switched off meanwhile, until the next sign-in', async () => {
    app.service.faults.set(ROUTES.quickRevoke, { status: 500, times: 1 });
    const migration = migrate();
    await pass();
    // The disable moves the generation while the issue is pending, so the migration gives its
    // credential up. The revoke meets the single fault, which leaves one credential live and its
    // metadata stored as owed.
    await settled(Promise.all([app.quickLogin.disableBiometric(), migration]));
    expect([secrets.has(CREDENTIAL), app.plain.quickLogin.live().length]).toEqual([false, 1]);
    await app.signIn();
    expect([app.plain.quickLogin.live(), secrets.has('biometric_pending_remote_revoke_v1')]).toEqual([[], false]);
  });
});
