import { BRAND_FEATURES, brandMismatch } from '@/utils/brand';
import { asRecord, asText, errorMessage } from '@/utils/check';
import { connectionManager } from '@/utils/connection-manager';
import { getDeviceFingerprint } from '@/utils/device-identity';
import { duringOwnSignOut } from '@/utils/device-session';
import { logApp } from '@/utils/logger';
import { logoutMember } from '@/utils/member-api';
import { registerPushToken, removePushToken } from '@/utils/push-registration';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { tokenManager } from '@/utils/token-manager';
import { markSessionEnd, type SessionEndReason } from './end-marker';
import { verifySessionOnReturn } from './foreground';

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

  readonly getState = (): AuthState => this.state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  private change(change: Partial<AuthState>): void {
    this.state = { ...this.state, ...change };
    this.listeners.forEach((listener) => listener());
  }

  /** Restores the session and looks after it until the returned function is called. */
  start(): () => void {
    const mismatch = brandMismatch();
    if (mismatch) logApp('warn', `[brand-mismatch] runtime=${mismatch.runtime} build=${mismatch.build}`);
    const stops = [verifySessionOnReturn(), tokenManager.onTokenExpired((reason) => void this.expire(reason))];
    void this.restore();
    return () => stops.forEach((stop) => stop());
  }

  private async restore(): Promise<void> {
    let token: string | null = null;
    try {
      if (BRAND_FEATURES.memberAuthEnabled) token = await this.readStoredToken();
    } catch (error) {
      console.error('恢復登入狀態失敗:', error);
    }
    this.change({ token: token ?? this.state.token, isLoading: false });
  }

  private async readStoredToken(): Promise<string | null> {
    const reading = tokenManager.getMemberToken();
    // Tokens of the time before member accounts are of no more use. The store takes its turns in order, so the read comes first.
    void tokenManager.clearToken();
    const epoch = tokenManager.getMutationEpoch('member');
    const token = await reading;
    // Whoever signed in or out meanwhile knows better.
    return tokenManager.isMutationEpoch(epoch, 'member') ? token : null;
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

  /** Rejects when the tunnel cannot be shown to be down; the member then stays signed in and may try again. */
  readonly signOut = (): Promise<void> => {
    this.signingOut ??= duringOwnSignOut(() => this.leave()).finally(() => {
      this.signingOut = null;
    });
    return this.signingOut;
  };

  private async leave(): Promise<void> {
    markSessionEnd('explicit_logout');
    await closeVpnForSessionEnd('explicit_logout');
    await this.tellService();
    await tokenManager.clearMemberToken();
    this.change({ token: null });
  }

  private async tellService(): Promise<void> {
    await removePushToken();
    try {
      const [token, refreshToken] = await Promise.all([
        tokenManager.getMemberToken(),
        tokenManager.getMemberRefreshToken(),
      ]);
      if (token) await logoutMember(token, await getDeviceFingerprint(), refreshToken);
    } catch {
      // Tokens that cannot be read cannot be given back either.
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
    if (this.state.token === token) this.change({ token: null });
  }
}

export const auth = new AuthService();
