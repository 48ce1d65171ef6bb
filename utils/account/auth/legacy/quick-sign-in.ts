/*
 * Turns the credential kept on the phone into a session. A device credential is redeemed and
 * replaced by the new one that comes with the tokens; a stored refresh token is exchanged at the
 * refresh route. Both ways end in `store.setSession`, and one outcome marker is fired per attempt.
 * A final refusal by the backend drops the quick sign-in, while passing trouble leaves it in place
 * for another try.
 */
import { registerPushToken } from '@/utils/account/push-registration';
import {
  getBiometricTypeEnum,
  getProtectedQuickLoginCredentialResult,
  metadataForDeviceCredential,
  migrateProtectedBiometricCredentialIfNeeded,
  QuickLoginRedeemError,
  recordLoginDeviceBinding,
  redeemDeviceQuickLoginCredential,
  retryPendingQuickLoginCredentialRevoke,
  revokeOrQueueDeviceQuickLoginCredential,
  storeRotatedDeviceQuickLoginCredential,
  syncProtectedBiometricRefreshToken,
  type DeviceQuickLoginCredential,
} from '@/utils/account/quick-login';
import { ApiError, apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { fireMarker } from '@/utils/fire-marker';
import { sessionOfReply } from '../auth-session';
import type { SessionStore } from '../session-store';
import { dropQuickSignIn } from './quick-switch';
import { isFinalRefreshFailure } from './refresh';

/**
 * The keys also form the type of the marker's outcome, so a new outcome needs its class here
 * first.
 */
const REASON_CLASSES = {
  success: 'unknown',
  local_credential_missing: 'auth',
  biometric_fail: 'ux',
  server_rejected: 'auth',
  fallback_shown: 'unknown',
} as const;

/**
 * The other fields follow from the outcome: 'biometric_fail' still reports a stored credential,
 * because one was found but not read, and sets `fallback_shown` to true with the class 'ux'.
 */
async function fireQuickLoginOutcomeMarker(outcome: keyof typeof REASON_CLASSES): Promise<void> {
  fireMarker('sprint55-quick-login-outcome', {
    outcome,
    biometric_type: await getBiometricTypeEnum(),
    had_stored_credential: outcome !== 'local_credential_missing',
    fallback_shown: outcome !== 'success',
    reason_class: REASON_CLASSES[outcome],
  });
}

async function signInByDevice(store: SessionStore, held: DeviceQuickLoginCredential): Promise<void> {
  const { token, refreshToken, credential } = await redeemDeviceQuickLoginCredential(held);
  try {
    await storeRotatedDeviceQuickLoginCredential(credential);
  } catch {
    // The sign-in stands; only the next one will need the password.
    await revokeOrQueueDeviceQuickLoginCredential(metadataForDeviceCredential(credential), token);
    // The revocation gets the fresh token directly, as the session is not set yet. Dropping never
    // rejects, so control goes on to `setSession`.
    await dropQuickSignIn(store);
  }
  await store.setSession({ token, refreshToken, isAnonymous: false });
  await recordLoginDeviceBinding('quick_login');
}

async function signInByRefreshToken(store: SessionStore, refreshToken: string): Promise<void> {
  const renewed = sessionOfReply(await apiFetch(apiRoutes[ROUTE_KEYS.tokenRefreshRoute], { refreshToken }));
  // A plain error, which `refusalText` does not take for a refusal, so the stored credential
  // survives an unusable reply.
  if (!renewed) throw new Error('快速登入暫時無法完成，請稍後再試或使用密碼登入');
  // Without a new refresh token in the reply the old one stays in use: token B with no refresh
  // token, renewed by R1, is stored as B with R1.
  await store.setSession({ token: renewed.token, refreshToken: renewed.refreshToken ?? refreshToken, isAnonymous: false });
  await recordLoginDeviceBinding('unknown');
  void syncProtectedBiometricRefreshToken(renewed.refreshToken, false);
  void migrateProtectedBiometricCredentialIfNeeded();
}

/** The text for a credential that the backend will never accept again; null for trouble that may pass. */
function refusalText(error: unknown): string | null {
  if (error instanceof QuickLoginRedeemError && error.kind === 'final') return '登入憑證已過期或已撤銷，請重新登入';
  // An `ApiError` with code 401 or 403 gives the text; one with code 500 gives null.
  return error instanceof ApiError && isFinalRefreshFailure(error) ? '登入憑證已過期，請重新登入' : null;
}

/** Signs in with what the device keeps behind the phone's lock. Rejects with a text for the user. */
export async function signInBiometric(store: SessionStore): Promise<void> {
  const read = await getProtectedQuickLoginCredentialResult();
  if (read.status === 'missing') {
    void fireQuickLoginOutcomeMarker('local_credential_missing');
    // The flag follows what the device really holds, so quick sign-in is no longer shown as
    // enabled.
    store.change({ biometricEnabled: false });
    throw new Error('快速登入已失效，請重新登入');
  }
  // Here the flag stays on: the credential exists, and the next reading may succeed.
  if (read.status === 'unreadable') {
    void fireQuickLoginOutcomeMarker('biometric_fail');
    throw new Error('快速登入未完成，請再試一次或使用密碼登入');
  }
  const { credential } = read;
  try {
    // The `await` in both branches keeps a rejection inside this `try`, where it is sorted into
    // refusal or passing trouble.
    if (credential.kind === 'device') await signInByDevice(store, credential.value);
    else await signInByRefreshToken(store, credential.refreshToken);
  } catch (cause) {
    const refusal = refusalText(cause);
    void fireQuickLoginOutcomeMarker(refusal ? 'server_rejected' : 'fallback_shown');
    // Passing trouble leaves before the drop below. A device credential gets one general text with
    // the cause attached; for a refresh token the cause itself goes on.
    if (!refusal) throw credential.kind === 'device' ? new Error('快速登入服務暫時無法使用，請稍後再試', { cause }) : cause;
    await dropQuickSignIn(store);
    throw new Error(refusal, { cause });
  }
  // The session stands from here on, so the remaining work is not awaited and cannot delay the
  // user.
  void fireQuickLoginOutcomeMarker('success');
  void retryPendingQuickLoginCredentialRevoke();
  void registerPushToken();
}
