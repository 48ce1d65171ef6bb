/*
 * Changes the password of a named account by handing `runChangePassword` a set of callbacks, and
 * passes its outcome back. Through them that routine reaches the tokens in `tokenManager`, the
 * background renewal and the session store. A second set of callbacks serves the recovery, which
 * gets new tokens with the device's quick sign-in credential. Both sets write tokens under the
 * 'legacy' epoch, and the store is told of a new pair only after it has been written.
 */
import {
  CHANGE_PASSWORD_MIN_TOKEN_REMAINING_MS,
  recoverViaQuickLogin,
  runChangePassword,
  type ChangePasswordEnvironment,
  type ChangePasswordOutcome,
  type QuickLoginRecoveryEnvironment,
} from '@/utils/account/change-password';
import {
  getBiometricEnabledState,
  getProtectedQuickLoginCredentialResult,
  hasDeviceCredential,
  metadataForDeviceCredential,
  QuickLoginRedeemError,
  readLoginDeviceBinding,
  recordLoginDeviceBinding,
  redeemDeviceQuickLoginCredential,
  revokeOrQueueDeviceQuickLoginCredential,
  storeRotatedDeviceQuickLoginCredential,
  waitForPendingBiometricCredentialMigration,
} from '@/utils/account/quick-login';
import { tokenRenewalManager } from '@/utils/account/token-renewal';
import { apiUrl, backendFetch } from '@/utils/backend/fetch';
import { apiRoutes, currentBrand, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { within } from '@/utils/common/deadline';
import { tokenManager } from '@/utils/credentials/token-manager';
import { storeRenewed, withRefreshInFlightCoordination, type TokenPair } from '@/utils/token-refresh';
import { logApp } from '@/utils/logger';
import type { SessionStore } from '../session-store';
import { dropQuickSignIn } from './quick-switch';
import { applyRenewedTokens, refreshSession } from './refresh';
import type { SessionRenewal } from './renewal';

/** A migration may be waiting for a refresh, and so for the very change that waits for it. */
const LONGEST_MIGRATION_WAIT_MS = 10_000;

/**
 * Shared by the change and its recovery. The epoch must come from the 'legacy' scope, the one
 * `getTokenEpoch` reads.
 */
const storeTokens = (pair: TokenPair, epoch: number) => storeRenewed('legacy', epoch, pair);

function recoveryEnvironment(store: SessionStore): QuickLoginRecoveryEnvironment {
  return {
    isQuickLoginEnabled: getBiometricEnabledState,
    waitForPendingMigration: () => within(waitForPendingBiometricCredentialMigration(), LONGEST_MIGRATION_WAIT_MS, undefined),
    hasDeviceCredential,
    async readDeviceCredential() {
      const read = await getProtectedQuickLoginCredentialResult();
      // Only a device credential can be redeemed here, so a missing one, an unreadable one and a
      // plain refresh token all come out as null.
      return read.status === 'ok' && read.credential.kind === 'device' ? read.credential.value : null;
    },
    redeemOnce: (credential) => redeemDeviceQuickLoginCredential(credential, { singleHost: true }),
    // Only a `QuickLoginRedeemError` knows its kind. Whatever else is thrown counts as trouble
    // that may pass.
    redeemErrorKind: (error) => (error instanceof QuickLoginRedeemError ? error.kind : 'transient'),
    storeRotatedCredential: storeRotatedDeviceQuickLoginCredential,
    revokeCredential: (credential, token) =>
      revokeOrQueueDeviceQuickLoginCredential(metadataForDeviceCredential(credential), token),
    // This also turns the store's flag off and never rejects, so a failed switch-off cannot
    // replace the outcome of the recovery.
    disableQuickLogin: () => dropQuickSignIn(store),
    storeTokens,
  };
}

async function ensureFreshSession(store: SessionStore): Promise<'ok' | 'invalid' | 'retryable'> {
  // Now a migration can still have the token renewed; once the change has its turn, it cannot.
  await waitForPendingBiometricCredentialMigration();
  await tokenManager.initialize();
  const [token, refreshToken] = await Promise.all([tokenManager.getToken(), tokenManager.getRefreshToken()]);
  if (!token || !refreshToken) return 'invalid';
  // `exp` is in seconds and the clock in milliseconds: an `exp` of 1700000600 at 1700000000000
  // leaves 600000 ms. A token without a readable expiry counts as 0, long past, and so is
  // refreshed.
  const exp = tokenRenewalManager.getTokenExp(token) ?? 0;
  if (exp * 1000 - Date.now() > CHANGE_PASSWORD_MIN_TOKEN_REMAINING_MS) return 'ok';
  const outcome = await refreshSession(store);
  if (outcome === 'restored') return 'ok';
  // 'aborted' means that the session ended meanwhile. That says nothing against the refresh token,
  // so it is not reported as 'invalid'.
  return outcome === 'invalid' ? outcome : 'retryable';
}

function environment(store: SessionStore, renewal: SessionRenewal): ChangePasswordEnvironment {
  const path = apiRoutes[ROUTE_KEYS.changePasswordRoute];
  return {
    routeUrl: () => path && apiUrl(path),
    brand: currentBrand,
    // Stops the timers only; a refresh already on its way still finishes. Resuming starts from the
    // token held by then, and does nothing once the session is over.
    pauseBackgroundRefresh: () => renewal.pause(),
    resumeBackgroundRefresh: () => renewal.resume(),
    ensureFreshSession: () => ensureFreshSession(store),
    coordinate: withRefreshInFlightCoordination,
    readAccessToken: () => tokenManager.getToken(),
    readRefreshToken: () => tokenManager.getRefreshToken(),
    getTokenEpoch: () => tokenManager.getMutationEpoch('legacy'),
    storeTokens,
    // Has to follow `storeTokens`: `applyRenewedTokens` ignores a pair whose token is not the one
    // that `tokenManager` holds.
    onTokensReplaced: (pair) => void applyRenewedTokens(store, pair),
    fetchImpl: backendFetch,
    async recoverRelogin(epoch) {
      const result = await recoverViaQuickLogin(recoveryEnvironment(store), epoch);
      if (result.status === 'recovered') await recordLoginDeviceBinding('quick_login');
      return result;
    },
    // Not awaited, so the log entry cannot hold up the outcome. The binding is read at this point,
    // after any recovery has recorded its own.
    mark(kind, status, recovery) {
      void readLoginDeviceBinding().then((sessionDeviceBinding) => {
        logApp('info', '[ChangePassword] outcome', { kind, status, recovery, sessionDeviceBinding });
      });
    },
  };
}

/** For named accounts. */
export async function changePassword(
  store: SessionStore,
  renewal: SessionRenewal,
  currentPassword: string,
  newPassword: string,
): Promise<ChangePasswordOutcome> {
  // Having no session and being on a free trial are answered alike, before any timer is paused or
  // token read.
  const { session } = store.getState();
  if (!session || session.isAnonymous) return { kind: 'not_supported' };
  return runChangePassword(environment(store, renewal), { currentPassword, newPassword });
}
