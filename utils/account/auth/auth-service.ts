import { registerPushToken, showPushInForeground } from '@/utils/account/push-registration';
import { withoutEnabling } from '@/utils/account/quick-login';
import { tokenRenewalManager } from '@/utils/account/token-renewal';
import { armDynamicApiDomain } from '@/utils/backend/dynamic-origins';
import { BRAND_FEATURES, brandMismatch } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { duringOwnSignOut } from '@/utils/credentials/device-session';
import { isTokenExpiredNow } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { notifyMemberAutoRecoverLogout } from '@/utils/member-connection/auto-recover';
import { resetMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { clearMemberNodeCooldownForLogout } from '@/utils/member-connection/node-cooldown';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { armWebsiteUrls } from '@/utils/website/urls';
import { fireLogoutLifecycleMarker, type SessionEndReason } from './end-marker';
import { sayFarewell } from './farewell';
import { verifySessionOnReturn } from './foreground';
import { autoSignInAnonymous, signInAnonymous, upgrade } from './legacy-sign-in';
import { changePassword } from './password-change';
import { signIn } from './password-sign-in';
import { signInBiometric } from './quick-sign-in';
import {
  clearPendingBiometricEnablePrompt,
  loadBiometricState,
  releaseQuickSignIn,
  syncBiometricEnabledSnapshot,
  toggleBiometric,
} from './quick-switch';
import { SessionRenewal } from './renewal';
import { buildSession, isAllowed, sessionOfReply } from './session';
import { SessionRefresh } from './session-refresh';
import { SessionStore } from './session-store';
import { readLegacyTokens, readMemberSession } from './stored-session';

/** Who is signed in. The session begins and ends here, and outlives restarts through the token store. */
class AuthService {
  private readonly store = new SessionStore();
  private readonly refresh = new SessionRefresh(this.store, (reason) => this.endSession(reason));
  private readonly renewal = new SessionRenewal(this.store, this.refresh);
  private signingOut: Promise<void> | null = null;
  private ending: Promise<void> | null = null;
  private readonly createdAt = Date.now();
  private restoredAt: number | null = null;
  private isRestoringEarly = false;
  private isListening = false;

  readonly getState = this.store.getState;
  readonly subscribe = this.store.subscribe;

  readonly signIn = (username: string, password: string) => signIn(this.store, username, password);
  readonly signInAnonymous = () => signInAnonymous(this.store);
  readonly upgrade = (username: string, password: string) => upgrade(this.store, username, password);
  readonly signInBiometric = () => signInBiometric(this.store);
  readonly toggleBiometric = (enable: boolean) => toggleBiometric(this.store, enable);
  readonly syncBiometricEnabledSnapshot = () => syncBiometricEnabledSnapshot(this.store);
  readonly clearPendingBiometricEnablePrompt = () => clearPendingBiometricEnablePrompt(this.store);
  readonly changePassword = (currentPassword: string, newPassword: string) =>
    changePassword({ store: this.store, refresh: this.refresh, renewal: this.renewal }, currentPassword, newPassword);

  /** How long the start had to wait for the stored session; null while it does. */
  getHydration(): { isLoading: boolean; hydrationMs: number | null } {
    const { createdAt, restoredAt } = this;
    return { isLoading: restoredAt === null, hydrationMs: restoredAt === null ? null : restoredAt - createdAt };
  }

  /**
   * Reads a member's stored session ahead of `start`, while the first screen is still being made.
   * Other brands must wait: their reading may find a token expired, and only `start` listens for that.
   */
  restoreEarly(): void {
    this.isRestoringEarly = BRAND_FEATURES.memberAuthEnabled;
    if (this.isRestoringEarly) void this.restoreSession();
  }

  /** Restores the session, which lives on when the screens go and the returned function is called. */
  start(): () => void {
    showPushInForeground();
    armWebsiteUrls();
    void armDynamicApiDomain();
    const mismatch = brandMismatch();
    if (mismatch) logApp('warn', `[brand-mismatch] runtime=${mismatch.runtime} build=${mismatch.build}`);
    this.listen();
    const stops = [
      verifySessionOnReturn(),
      () => this.refresh.clearRefreshRetryTimer(),
    ];
    if (!BRAND_FEATURES.memberAuthEnabled) {
      stops.push(this.renewal.start(() => void this.handleTokenExpired()), this.clearPendingBiometricEnablePrompt);
    }
    void loadBiometricState(this.store);
    // A session that stands is newer than what is stored, or the same.
    if (!this.isRestoringEarly && !this.getState().session) void this.restoreSession();
    this.isRestoringEarly = false;
    return () => stops.forEach((stop) => stop());
  }

  /** From the first start on, for as long as the process lives: a revoked device must not keep its tunnel. */
  private listen(): void {
    if (this.isListening) return;
    this.isListening = true;
    tokenManager.onTokenExpired((notice) => void this.handleTokenExpired(notice));
  }

  private async restoreSession(): Promise<void> {
    try {
      await (BRAND_FEATURES.memberAuthEnabled ? this.restoreMember() : this.restoreLegacy());
    } catch (error) {
      console.error('恢復登入狀態失敗:', error);
    }
    this.restoredAt ??= Date.now();
    this.store.change({ isLoading: false });
  }

  /** Nothing is asked of the service, so that the app opens without a network too. */
  private async restoreMember(): Promise<void> {
    const session = await readMemberSession();
    if (session) this.store.change({ session });
  }

  private async restoreLegacy(): Promise<void> {
    const stored = await readLegacyTokens();
    if (!stored) return;
    const { token, refreshToken } = stored;
    if (!token) {
      if (!refreshToken) return autoSignInAnonymous(this.store);
      return this.refresh.renew(refreshToken, 'startup_missing_access_invalid_refresh', 'startup_missing_access_retryable_refresh');
    }
    const session = buildSession(token, refreshToken);
    if (!isAllowed(session)) return this.endSession('startup_anonymous_session');
    // Not stored again: that would void the refresh that an expired token has started, and with it a token of one use.
    this.store.change({ session });
    if (!refreshToken || !isTokenExpiredNow(token)) return;
    await this.refresh.renew(refreshToken, 'startup_expired_token_invalid_refresh', 'startup_expired_token_retryable_refresh');
  }

  /** Takes over the data of a successful sign-in or registration. */
  readonly signInMember = async (data: unknown): Promise<void> => {
    const session = sessionOfReply(data);
    if (!session) throw new Error('登录失败，请稍后再试');
    await this.store.setMemberSession(session);
    if (BRAND_FEATURES.memberAuthEnabled) void registerPushToken();
  };

  /**
   * Rejects when the tunnel cannot be shown to be down, or the device's quick sign-in cannot be revoked. The member
   * then stays signed in and may try again.
   */
  readonly signOut = (): Promise<void> => {
    this.signingOut ??= this.beginSignOut().finally(() => {
      this.signingOut = null;
    });
    return this.signingOut;
  };

  private async beginSignOut(): Promise<void> {
    notifyMemberAutoRecoverLogout();
    this.clearPendingBiometricEnablePrompt();
    resetMemberPendingBackoff();
    const leave = (quickSignIn: { keepsRefreshToken: boolean }) =>
      duringOwnSignOut(() => this.store.whileEnding(() => this.leave(quickSignIn)));
    if (BRAND_FEATURES.memberAuthEnabled) return leave({ keepsRefreshToken: false });
    // The revoke comes first: it needs the session, and when it fails nothing has been touched.
    await withoutEnabling(async () => leave(await releaseQuickSignIn(this.store)));
  }

  private stopRenewing(): void {
    this.refresh.clearRefreshRetryTimer();
    if (!BRAND_FEATURES.memberAuthEnabled) tokenRenewalManager.stop();
  }

  private async leave(quickSignIn: { keepsRefreshToken: boolean }): Promise<void> {
    void fireLogoutLifecycleMarker('explicit_logout');
    this.stopRenewing();
    await closeVpnForSessionEnd('explicit_logout').catch((cause: unknown) => {
      // The close has logged what went wrong; screens show the message.
      throw new Error('登出失敗，請稍後再試', { cause });
    });
    await sayFarewell(quickSignIn);
    if (BRAND_FEATURES.memberAuthEnabled) {
      await tokenManager.clearMemberToken();
      await clearMemberNodeCooldownForLogout();
    } else {
      await tokenManager.clearToken();
    }
    // No wait may lie between these two: a member can tap on connect for as long as he sees his session.
    this.store.change({ session: null });
    await this.closeLateTunnel();
  }

  /** Ends a connect that began during the sign-out: one that still waits gives up, and an open tunnel closes. */
  private async closeLateTunnel(): Promise<void> {
    try {
      await closeVpnForSessionEnd('explicit_logout');
    } catch (error) {
      console.error('[Auth] 登出期間開啟的隧道未能關閉:', errorMessage(error));
    }
  }

  /** The token store has found the access token expired, or has dropped tokens that were refused or revoked. */
  private async handleTokenExpired(notice?: string): Promise<void> {
    // A sign-out that is under way ends the session itself; only when it fails is there anything left to end.
    const hasLeft = await this.signingOut?.then(() => true, () => false);
    if (hasLeft) return;
    const kept = notice === 'password_change_relogin_required' || notice === 'password_change_session_invalid' ? notice : null;
    // Only the timer: a renewal that is on its way may have spent the refresh token already, and is shared below.
    if (!BRAND_FEATURES.memberAuthEnabled) tokenRenewalManager.pause();
    try {
      const refreshToken = BRAND_FEATURES.memberAuthEnabled ? null : await tokenManager.getRefreshToken();
      if (!refreshToken) return await this.endSession(kept ?? 'token_expired_missing_refresh_token');
      await this.refresh.renew(refreshToken, kept ?? 'token_expired_invalid_refresh', 'token_expired_retryable_refresh');
    } catch (error) {
      console.warn('[Auth] 處理 token 過期失敗:', errorMessage(error));
    }
  }

  /** Ends a session that the backend no longer accepts. Callers at the same time share one end. */
  private endSession(reason: SessionEndReason): Promise<void> {
    this.ending ??= this.end(reason).finally(() => {
      this.ending = null;
    });
    return this.ending;
  }

  private async end(reason: SessionEndReason): Promise<void> {
    const { store } = this;
    const { signIns } = store;
    void fireLogoutLifecycleMarker(reason);
    this.clearPendingBiometricEnablePrompt();
    this.stopRenewing();
    await store.whileEnding(async () => {
      try {
        await closeVpnForSessionEnd(reason);
      } catch (error) {
        console.error('[Auth] closeVpnForSessionEnd 失敗，仍繼續清 session:', errorMessage(error));
        connectionManager.cleanup();
      }
      // A sign-in meanwhile has begun a session of its own.
      if (store.signIns !== signIns) return;
      await store.setSession(null);
      if (BRAND_FEATURES.memberAuthEnabled) await clearMemberNodeCooldownForLogout();
    });
    if (store.signIns === signIns && reason !== 'refresh_retry_missing_refresh_token') await autoSignInAnonymous(store);
  }
}

export const auth = new AuthService();
