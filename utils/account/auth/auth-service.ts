import { devConsole } from '@/platform/console';
import { registerPushToken, showPushInForeground } from '@/utils/account/push-registration';
import { armDynamicApiDomain } from '@/utils/backend/dynamic-origins';
import { BRAND_FEATURES, brandMismatch } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { duringOwnSignOut } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { notifyMemberAutoRecoverLogout } from '@/utils/member-connection/auto-recover';
import { resetMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { clearMemberNodeCooldownForLogout } from '@/utils/member-connection/node-cooldown';
import { resetMemberReticketForSessionEnd } from '@/utils/member-connection/reticket';
import { closeLateTunnel, closeVpnForSessionEnd } from '@/utils/session-end';
import { armWebsiteUrls } from '@/utils/website/urls';
import { sessionOfReply } from './auth-session';
import { fireLogoutLifecycleMarker, type SessionEndReason } from './end-marker';
import { sayFarewell } from './farewell';
import { verifySessionOnReturn } from './foreground';
import type { Lane } from './lane';
import { LegacyLane } from './legacy';
import { clearPendingBiometricEnablePrompt, toggleBiometric } from './legacy/quick-switch';
import { upgrade } from './legacy/sign-in';
import { MemberLane } from './member-lane';
import { loadBiometricState, syncBiometricEnabledSnapshot } from './quick-sign-in-state';
import type { Session } from './session';
import { SessionStore } from './session-store';

/** How soon a store that could not be read is asked again. */
const RESTORE_RETRY_MS = 2_000;

/** Who is signed in. The session begins and ends here, and outlives its screens, and restarts through the token store. */
class AuthService {
  private readonly store = new SessionStore();
  private readonly memberLane = new MemberLane(this.store, (reason) => this.endSession(reason));
  private legacyLane: LegacyLane | null = null;
  private isListening = false;
  private restoring: Promise<void> | null = null;
  private readonly restoreTimer = createTimerSlot(systemClock);
  private signingOut: Promise<void> | null = null;
  private readonly createdAt = Date.now();
  private hydrationMs: number | null = null;

  readonly getState = this.store.getState;
  readonly subscribe = this.store.subscribe;

  readonly signIn = (username: string, password: string) => this.lane.signIn(username, password);
  readonly signInAnonymous = () => this.lane.signInAnonymous();
  readonly upgrade = (username: string, password: string) => upgrade(this.store, username, password);
  readonly signInBiometric = () => this.lane.signInBiometric();
  readonly toggleBiometric = (enable: boolean) => toggleBiometric(this.store, enable);
  readonly syncBiometricEnabledSnapshot = () => syncBiometricEnabledSnapshot(this.store);
  readonly clearPendingBiometricEnablePrompt = () => clearPendingBiometricEnablePrompt(this.store);
  readonly changePassword = (currentPassword: string, newPassword: string) =>
    this.lane.changePassword(currentPassword, newPassword);

  /** The one place that asks for the brand's lane. A member's app never loads the other one. */
  private get lane(): Lane {
    if (BRAND_FEATURES.memberAuthEnabled) return this.memberLane;
    this.legacyLane ??= new LegacyLane(this.store, (reason, next) => this.endSession(reason, next));
    return this.legacyLane;
  }

  /** How long the start had to wait for the stored session; null while it does. */
  getHydration(): { isLoading: boolean; hydrationMs: number | null } {
    return { isLoading: this.hydrationMs === null, hydrationMs: this.hydrationMs };
  }

  /** Reads the stored session ahead of `start`, while the first screen is still being made, where that asks nobody. */
  restoreEarly(): void {
    if (this.lane.restoresOffline) this.restore();
  }

  /** For the root of the screens, which comes and goes while the process and the session live on. */
  start(): () => void {
    showPushInForeground();
    armWebsiteUrls();
    void armDynamicApiDomain();
    const mismatch = brandMismatch();
    if (mismatch) logApp('warn', `[brand-mismatch] runtime=${mismatch.runtime} build=${mismatch.build}`);
    this.listen();
    void loadBiometricState(this.store);
    this.restore();
    return this.clearPendingBiometricEnablePrompt;
  }

  /** From the first start on, for as long as the process lives: a revoked device must not keep its tunnel. */
  private listen(): void {
    if (this.isListening) return;
    this.isListening = true;
    verifySessionOnReturn();
    tokenManager.onTokenExpired((notice) => void this.handleTokenExpired(notice));
  }

  /** A session that stands is newer than what is stored, or the same. Without one, what could not be read is tried again. */
  private restore(): void {
    if (this.store.getState().session) return;
    this.restoring ??= this.readStoredSession().finally(() => {
      this.restoring = null;
    });
  }

  private async readStoredSession(): Promise<void> {
    if (this.store.current.isOver) this.store.begin();
    const { current } = this.store;
    try {
      await this.lane.restore();
    } catch (error) {
      devConsole.error('恢復登入狀態失敗:', error);
      // The sign-in shows meanwhile, but the session may well be there.
      this.restoreTimer.set(RESTORE_RETRY_MS, () => this.store.current === current && this.restore());
    }
    this.hydrationMs ??= Date.now() - this.createdAt;
    this.store.change({ isLoading: false });
  }

  /** Takes over the data of a successful sign-in or registration. */
  readonly signInMember = async (data: unknown): Promise<void> => {
    const session = sessionOfReply(data);
    if (!session) throw new Error('登录失败，请稍后再试');
    await this.store.setMemberSession(session);
    void registerPushToken();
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
    await this.lane.signOut((logOut) => duringOwnSignOut(() => this.leave(this.store.current, logOut)));
  }

  private async leave(session: Session, logOut: () => Promise<void>): Promise<void> {
    void fireLogoutLifecycleMarker('explicit_logout');
    await closeVpnForSessionEnd('explicit_logout').catch((cause: unknown) => {
      // The close has logged what went wrong; screens show the message.
      throw new Error('登出失敗，請稍後再試', { cause });
    });
    await session.end(async () => {
      await sayFarewell(logOut);
      const clearTokens = () => Promise.all([tokenManager.clearToken(), tokenManager.clearMemberToken()]);
      const forgotten = this.forget(session, clearTokens);
      // No wait may lie between these two: a member can tap on connect for as long as he sees his session. The close is
      // not waited for either: the sign-out is over with the session, and the next one must not be taken for a part of it.
      closeLateTunnel('explicit_logout').catch((error: unknown) => {
        devConsole.error('[Auth] 登出期間開啟的隧道未能關閉:', errorMessage(error));
      });
      await forgotten;
    });
  }

  /** The token store has found the access token expired, or has dropped tokens that were refused or revoked. */
  private async handleTokenExpired(notice?: string): Promise<void> {
    const session = this.store.current;
    // A sign-out that is under way ends the session itself; only when it fails is there anything left to end.
    await this.signingOut?.catch(() => undefined);
    if (session.isOver) return;
    const isKept = notice === 'password_change_relogin_required' || notice === 'password_change_session_invalid';
    await this.lane.renewOrEnd(isKept ? notice : null).catch((error: unknown) => {
      devConsole.warn('[Auth] 處理 token 過期失敗:', errorMessage(error));
    });
  }

  /** Ends a session that the backend no longer accepts, and then does what comes `next`. */
  private endSession(reason: SessionEndReason, next?: () => Promise<void>): Promise<void> {
    const session = this.store.current;
    return session.end(async () => {
      void fireLogoutLifecycleMarker(reason);
      this.clearPendingBiometricEnablePrompt();
      try {
        await closeVpnForSessionEnd(reason);
      } catch (error) {
        devConsole.error('[Auth] closeVpnForSessionEnd 失敗，仍繼續清 session:', errorMessage(error));
        connectionManager.cleanup();
      }
      // A member's own tokens are gone already; those that could not be read may still be good at the next start.
      await this.forget(session, () => tokenManager.clearToken());
      if (this.store.current === session) await next?.();
    });
  }

  /** The last step of every end. A sign-in meanwhile has begun a session of its own, which stays. */
  private async forget(session: Session, clearTokens: () => Promise<unknown>): Promise<void> {
    if (this.store.current !== session) return;
    // The next member's waits and tickets are his own.
    resetMemberPendingBackoff();
    resetMemberReticketForSessionEnd();
    const cleared = Promise.all([clearTokens(), clearMemberNodeCooldownForLogout()]);
    this.store.change({ session: null });
    await cleared;
  }
}

export const auth = new AuthService();
