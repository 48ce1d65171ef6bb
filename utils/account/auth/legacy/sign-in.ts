/*
 * Gets sessions from the backend by password, as a free trial, or by upgrading a trial to a named
 * account. Each way sends its request, reads the reply with `sessionOfReply` and hands the result
 * to `store.setSession`. Both lanes use `signIn`, but only the legacy one passes a device lookup.
 * What the user starts rejects with a text to show, whereas the automatic trial swallows its
 * failures and gives way to a sign-in that came first.
 */
import { devConsole } from '@/platform/console';
import { registerPushToken } from '@/utils/account/push-registration';
import {
  migrateProtectedBiometricCredentialIfNeeded,
  recordLoginDeviceBinding,
  retryPendingQuickLoginCredentialRevoke,
  stagePendingBiometricBoundUsername,
  wipeProtectedBiometricForUserSwitch,
  type CanonicalDeviceBindingResult,
} from '@/utils/account/quick-login';
import { ApiError, apiFetch, type ApiRequest } from '@/utils/api-interceptor';
import { brandPayloadKey } from '@/utils/backend/fetch';
import { apiRoutes, currentBrand, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { asRecord, errorMessage } from '@/utils/common/check';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { sessionOfReply, type AuthSession } from '../auth-session';
import type { SessionStore } from '../session-store';

/**
 * A function, so that the brand is read anew for each request.
 */
const brandPayload = () => ({ [brandPayloadKey]: currentBrand() });

/** Rejects with a text for the user: the backend's own, else one of these. */
async function sessionOf(reply: Promise<unknown>, texts: { refused: string; noToken: string }): Promise<AuthSession> {
  // Only an `ApiError` is reworded, with the original kept as `cause`; other errors pass through
  // unchanged. `||` makes an empty message fall back to the given text too.
  const data = await reply.catch((cause: unknown) => {
    throw cause instanceof ApiError ? new Error(cause.msg || texts.refused, { cause }) : cause;
  });
  const session = sessionOfReply(data);
  if (!session) throw new Error(texts.noToken);
  return session;
}

/**
 * A caller may spread further fields in, as `signIn` does with the device binding; the whole
 * object is sent.
 */
interface Credentials {
  username: string;
  password: string;
}

async function ask(body: Credentials): Promise<AuthSession> {
  const reply = apiFetch(apiRoutes[ROUTE_KEYS.passwordLoginRoute], { ...brandPayload(), ...body });
  const session = await sessionOf(reply, { refused: '帳號或密碼錯誤，請再試一次', noToken: '登入失敗，未取得 token' });
  // Whatever the reply says of the account, a password sign-in is a named one.
  return { ...session, isAnonymous: false };
}

function noteDeviceBinding({ reason }: CanonicalDeviceBindingResult): void {
  // 'ok' is recorded as 'sent'; another reason is appended to 'not_sent_'. The log tells whether
  // an id was sent, not the id.
  void recordLoginDeviceBinding(reason === 'ok' ? 'sent' : `not_sent_${reason}`);
  logApp('info', '[Login] device_binding', { device_id_sent: reason === 'ok', reason });
}

/** `lookUpDevice` ties the session to this device. Rejects with a text for the user. */
export async function signIn(
  store: SessionStore,
  username: string,
  password: string,
  lookUpDevice?: () => Promise<CanonicalDeviceBindingResult>,
): Promise<void> {
  // Outer spaces are removed from the password too, so one of spaces only is turned down before a
  // request is made.
  const credentials = { username: username.trim(), password: password.trim() };
  if (!credentials.username || !credentials.password) throw new Error('請輸入帳號與密碼');
  const device = await lookUpDevice?.();
  // Without a lookup, or without a binding in its result, the spread adds nothing and the sign-in
  // goes ahead untied.
  const session = await ask({ ...credentials, ...device?.binding });
  if (device) noteDeviceBinding(device);
  // A store that refuses the wipe does not keep the user out.
  const isWiped = await wipeProtectedBiometricForUserSwitch(credentials.username).catch(() => false);
  // The wipe waits until the backend has accepted the password, so a mistyped one leaves the
  // stored quick sign-in alone.
  if (isWiped) store.change({ biometricEnabled: false });
  const begun = await store.setSession(session);
  void retryPendingQuickLoginCredentialRevoke();
  await stagePendingBiometricBoundUsername(credentials.username);
  // The session may have ended during the wait above. Quick sign-in must not be offered for it
  // then, nor push registered.
  if (begun.isOver) return;
  void migrateProtectedBiometricCredentialIfNeeded();
  // A value other than null marks an offer as pending. A session with token A and no refresh token
  // puts A here.
  store.change({ pendingBiometricEnablePromptRefreshToken: session.refreshToken ?? session.token });
  void registerPushToken();
}

async function askAnonymously(options?: ApiRequest): Promise<unknown> {
  const body = { ...brandPayload(), deviceFingerprint: await getDeviceFingerprint(), platform: 'android' };
  return apiFetch(apiRoutes[ROUTE_KEYS.anonymousLoginRoute], body, options);
}

export async function signInAnonymous(store: SessionStore): Promise<void> {
  if (!BRAND_FEATURES.enableFreeTrial) throw new Error('此品牌不支援匿名試用');
  // The old token goes before the request, so it is not there to return to if the trial is
  // refused.
  await tokenManager.clearToken();
  const texts = { refused: '匿名登入失敗，請稍後再試', noToken: '匿名登入失敗，未取得 token' };
  await store.setSession({ ...(await sessionOf(askAnonymously(), texts)), isAnonymous: true });
}

/** Turns an anonymous account into a named one. */
export async function upgrade(store: SessionStore, username: string, password: string): Promise<void> {
  if (!BRAND_FEATURES.enableAnonymousUpgrade) throw new Error('此品牌不支援自助建立帳號，請聯繫管理員');
  const credentials = { username: username.trim(), password: password.trim() };
  const reply = apiFetch(apiRoutes[ROUTE_KEYS.accountUpgradeRoute], credentials, { method: 'PUT' });
  const session = await sessionOf(reply, { refused: '升級失敗，請稍後再試', noToken: '升級失敗，未取得 token' });
  // Reached only with a new session in hand: a refused upgrade rejects earlier and leaves the
  // trial as it was.
  await store.setSession({ ...session, isAnonymous: false });
}

/** Begins a free trial where the brand has one. Never rejects: without it the sign-in shows. */
export async function autoSignInAnonymous(store: SessionStore): Promise<void> {
  if (!BRAND_FEATURES.enableFreeTrial) return;
  // Kept to compare by identity after the request, which shows whether another session has begun.
  const { current } = store;
  try {
    const data = await askAnonymously({ silent: true });
    const session = sessionOfReply(data);
    if (!session) return devConsole.warn('[Auth] 匿名登入未回傳 token');
    // Somebody has signed in meanwhile.
    if (store.current !== current) return;
    // The backend may return a named account here: `isAnonymous: false` under `user` is respected,
    // while a missing user or flag counts as anonymous.
    await store.setSession({ ...session, isAnonymous: Boolean(asRecord(asRecord(data)?.['user'])?.['isAnonymous'] ?? true) });
    devConsole.log('[Auth] 匿名自動登入成功');
  } catch (error) {
    // Also catches a failure of `setSession`, so callers such as `restore` can return this promise
    // without handling a rejection.
    devConsole.warn('[Auth] 匿名自動登入失敗（將顯示登入頁面）:', errorMessage(error));
  }
}
