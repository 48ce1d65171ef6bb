import { devConsole } from '@/platform/console';
import {
  clearDeclined,
  clearPendingBiometricBoundUsername,
  disableBiometric,
  getBiometricEnabledState,
  hasDeviceCredential,
  isBiometricRebindRequired,
  QUICK_LOGIN_ENABLE_PROMPT_SOURCE,
  revokeAndDisableBiometric,
  stagePendingBiometricBoundUsername,
  verifyAndEnableBiometric,
  waitForPendingBiometricCredentialMigration,
} from '@/utils/account/quick-login';
import { asText, errorMessage } from '@/utils/common/check';
import { parseJwtPayload } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { dismissAppPrompt } from '@/utils/notices/prompt';
import { syncBiometricEnabledSnapshot } from '../quick-sign-in-state';
import type { SessionStore } from '../session-store';

/** Withdraws the offer of quick sign-in, if there is one. */
export function clearPendingBiometricEnablePrompt(store: SessionStore): void {
  if (store.getState().pendingBiometricEnablePromptRefreshToken === null) return;
  store.change({ pendingBiometricEnablePromptRefreshToken: null });
  dismissAppPrompt(QUICK_LOGIN_ENABLE_PROMPT_SOURCE);
  void clearPendingBiometricBoundUsername();
}

async function switchOn(store: SessionStore): Promise<boolean> {
  const refreshToken = await tokenManager.getRefreshToken().catch(() => null); // One that cannot be read is of no use here.
  if (!refreshToken) throw new Error('請先重新登入後再啟用快速登入');
  const username = asText(parseJwtPayload(store.getState().session?.token ?? '')?.['username']);
  if (username) await stagePendingBiometricBoundUsername(username);
  if (!(await verifyAndEnableBiometric(refreshToken))) {
    await clearPendingBiometricBoundUsername();
    return false;
  }
  await clearDeclined();
  await syncBiometricEnabledSnapshot(store);
  return true;
}

export async function toggleBiometric(store: SessionStore, enable: boolean): Promise<boolean> {
  if (enable) return switchOn(store);
  await revokeAndDisableBiometric();
  await syncBiometricEnabledSnapshot(store);
  return true;
}

/** For a credential that is of no more use. Never rejects: the caller has its own outcome to tell. */
export async function dropQuickSignIn(store: SessionStore): Promise<void> {
  await disableBiometric().catch((error: unknown) => devConsole.warn('[Auth] 停用快速登入失敗:', errorMessage(error)));
  store.change({ biometricEnabled: false });
}

/**
 * Begins a sign-out. A credential of the device is revoked, and this rejects when that fails. Where the quick sign-in
 * is the refresh token itself, the backend must not be told to end it.
 */
export async function releaseQuickSignIn(store: SessionStore): Promise<{ keepsRefreshToken: boolean }> {
  const isEnabled = await getBiometricEnabledState();
  await waitForPendingBiometricCredentialMigration();
  if (!isEnabled) return { keepsRefreshToken: false };
  if (await hasDeviceCredential()) {
    await revokeAndDisableBiometric();
    store.change({ biometricEnabled: false });
    return { keepsRefreshToken: false };
  }
  if (await isBiometricRebindRequired()) await dropQuickSignIn(store);
  return { keepsRefreshToken: true };
}
