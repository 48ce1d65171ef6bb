import { brandMismatch } from '@/utils/brand';
import { asRecord, asText, errorMessage } from '@/utils/check';
import { connectionManager } from '@/utils/connection-manager';
import { duringOwnSignOut } from '@/utils/device-session';
import { armDynamicApiDomain } from '@/utils/dynamic-origins';
import { logApp } from '@/utils/logger';
import { resetMemberPendingBackoff } from '@/utils/member-backoff';
import { clearMemberNodeCooldownForLogout } from '@/utils/member-node-cooldown';
import { registerPushToken } from '@/utils/push-registration';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { tokenManager } from '@/utils/token-manager';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel-op';
import { armWebsiteUrls } from '@/utils/website-urls';
import { markSessionEnd, type SessionEndReason } from './end-marker';
import { sayFarewell } from './farewell';
import { verifySessionOnReturn } from './foreground';
import { readStoredSession } from './stored-session';

export interface AuthState {
  /** The access token of the sign-in, or null while nobody is signed in. */
  token: string | null;
  /** The stored session is still being read. */
  isLoading: boolean;
}

/** Who is signed in. The session begins and ends here, and outlives restarts through the token store. */
export class AuthService {
  private state: AuthState = { token: null, isLoading: true };
  private readonly listeners = new Set<() => void>();
  private signingOut: Promise<void> | null = null;
  private expiring: Promise<void> | null = null;
  private readonly createdAt = Date.now();
  private restoredAt: number | null = null;

  readonly getState = (): AuthState => this.state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** How long the start had to wait for the stored session; null while it does. */
  getHydration(): { isLoading: boolean; hydrationMs: number | null } {
    const { createdAt, restoredAt } = this;
    return { isLoading: restoredAt === null, hydrationMs: restoredAt === null ? null : restoredAt - createdAt };
  }

  private change(change: Partial<AuthState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.forEach((listener) => listener());
  }

  /** Restores the session and looks after it until the returned function is called. */
  start(): () => void {
    const mismatch = brandMismatch();
    if (mismatch) logApp('warn', `[brand-mismatch] runtime=${mismatch.runtime} build=${mismatch.build}`);
    const stops = [verifySessionOnReturn(), tokenManager.onTokenExpired((reason) => void this.expire(reason))];
    armWebsiteUrls();
    void armDynamicApiDomain();
    void this.restore();
    return () => stops.forEach((stop) => stop());
  }

  private async restore(): Promise<void> {
    const restored = await readStoredSession().catch((error: unknown) => {
      console.error('恢復登入狀態失敗:', error);
      return {};
    });
    this.restoredAt ??= Date.now();
    this.change({ ...restored, isLoading: false });
  }

  /** Takes over the data of a successful sign-in or registration. */
  readonly signInMember = async (data: unknown): Promise<void> => {
    const { token, refreshToken } = asRecord(data) ?? {};
    const accessToken = asText(token);
    if (!accessToken) throw new Error('登录失败，请稍后再试');
    await Promise.all([
      tokenManager.setMemberToken(accessToken),
      tokenManager.setMemberRefreshToken(asText(refreshToken)),
    ]);
    this.change({ token: accessToken });
    void registerPushToken();
  };

  /**
   * Rejects, with a text for the member, when the tunnel cannot be shown to be down. The member then stays signed in
   * and may try again.
   */
  readonly signOut = (): Promise<void> => {
    this.signingOut ??= duringOwnSignOut(() => this.leave()).finally(() => {
      this.signingOut = null;
    });
    return this.signingOut;
  };

  private async leave(): Promise<void> {
    resetMemberPendingBackoff();
    markSessionEnd('explicit_logout');
    await closeVpnForSessionEnd('explicit_logout').catch((cause: unknown) => {
      // The close has logged what went wrong; screens show the message.
      throw new Error('登出失敗，請稍後再試', { cause });
    });
    await sayFarewell();
    await tokenManager.clearMemberToken();
    await clearMemberNodeCooldownForLogout();
    if (!hasTerminalCloseSinceLastOpen()) await this.closeLateTunnel();
    this.change({ token: null });
  }

  /** A connect that began while the service was being told must not outlive the session. */
  private async closeLateTunnel(): Promise<void> {
    try {
      await closeVpnForSessionEnd('explicit_logout');
    } catch (error) {
      console.error('[Auth] 登出期間開啟的隧道未能關閉:', errorMessage(error));
    }
  }

  /** The token store has dropped the tokens, because they were refused or this device was revoked. */
  private async expire(notice?: string): Promise<void> {
    // A sign-out that is under way ends the session itself; only when it fails is there anything left to end.
    const hasLeft = await this.signingOut?.then(() => true, () => false);
    if (hasLeft) return;
    const isAboutPassword = notice === 'password_change_relogin_required' || notice === 'password_change_session_invalid';
    this.expiring ??= this.end(isAboutPassword ? notice : 'token_expired_missing_refresh_token').finally(() => {
      this.expiring = null;
    });
  }

  private async end(reason: SessionEndReason): Promise<void> {
    const { token } = this.state;
    markSessionEnd(reason);
    try {
      await closeVpnForSessionEnd(reason);
    } catch (error) {
      console.error('[Auth] closeVpnForSessionEnd 失敗，仍繼續清 session:', errorMessage(error));
      connectionManager.cleanup();
    }
    // A sign-in meanwhile has begun a session of its own.
    if (this.state.token !== token) return;
    this.change({ token: null });
    await clearMemberNodeCooldownForLogout();
  }
}

export const auth = new AuthService();
