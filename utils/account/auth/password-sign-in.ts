/*
 * Turns a typed user name and password into a stored session. Both paths send the request through
 * one helper and end by registering for push; the memberAuthEnabled flag picks the path. With the
 * flag on, the session is just stored. With it off, the device binding goes along with the
 * request, the quick sign-in of another user is wiped before the session is stored, and the offer
 * of quick sign-in is published last. A request that fails rejects before the store is touched.
 */
import { registerPushToken } from '@/utils/account/push-registration';
import {
  migrateProtectedBiometricCredentialIfNeeded,
  recordLoginDeviceBinding,
  resolveCanonicalDeviceBinding,
  retryPendingQuickLoginCredentialRevoke,
  stagePendingBiometricBoundUsername,
  wipeProtectedBiometricForUserSwitch,
  type CanonicalDeviceBindingResult,
} from '@/utils/account/quick-login';
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { logApp } from '@/utils/logger';
import { brandPayload, sessionOf } from './legacy-sign-in';
import type { AuthSession } from './session';
import type { SessionStore } from './session-store';

interface Credentials {
  username: string;
  password: string;
}

/**
 * The request is passed on without being awaited, so that sessionOf can turn its failure into one
 * of the two texts. Credentials are spread last and win over a brand field of the same name.
 */
async function ask(body: Credentials): Promise<AuthSession> {
  const reply = apiFetch(apiRoutes[ROUTE_KEYS.passwordLoginRoute], { ...brandPayload(), ...body });
  const session = await sessionOf(reply, { refused: '帳號或密碼錯誤，請再試一次', noToken: '登入失敗，未取得 token' });
  return { ...session, isAnonymous: false };
}

/**
 * The reason becomes part of the record: "ok" is kept as "sent", "format_mismatch" as
 * "not_sent_format_mismatch". The sign-in does not wait for the record to be written.
 */
function noteDeviceBinding({ reason }: CanonicalDeviceBindingResult): void {
  void recordLoginDeviceBinding(reason === 'ok' ? 'sent' : `not_sent_${reason}`);
  logApp('info', '[Login] device_binding', { device_id_sent: reason === 'ok', reason });
}

/** Ties the session to this device, and prepares the offer of quick sign-in. */
async function signInOnThisDevice(store: SessionStore, credentials: Credentials): Promise<void> {
  const device = await resolveCanonicalDeviceBinding();
  const session = await ask({ ...credentials, ...device.binding });
  // Comes after the request, so a refused sign-in leaves no record.
  noteDeviceBinding(device);
  // A store that refuses the wipe does not keep the user out.
  const isWiped = await wipeProtectedBiometricForUserSwitch(credentials.username).catch(() => false);
  if (isWiped) store.change({ biometricEnabled: false });
  const { sessionGeneration } = store;
  await store.setSession(session);
  void retryPendingQuickLoginCredentialRevoke();
  await stagePendingBiometricBoundUsername(credentials.username);
  // The waits above leave time for another change of session; the migration and the offer belong
  // only to the generation read before.
  if (store.sessionGeneration !== sessionGeneration) return;
  void migrateProtectedBiometricCredentialIfNeeded();
  store.change({ pendingBiometricEnablePromptRefreshToken: session.refreshToken ?? session.token });
}

/** Rejects with a text for the user. */
export async function signIn(store: SessionStore, username: string, password: string): Promise<void> {
  // Input of blanks alone becomes empty here and is turned down before any request goes out.
  const credentials = { username: username.trim(), password: password.trim() };
  if (!credentials.username || !credentials.password) throw new Error('請輸入帳號與密碼');
  if (BRAND_FEATURES.memberAuthEnabled) await store.setSession(await ask(credentials));
  else await signInOnThisDevice(store, credentials);
  void registerPushToken();
}
