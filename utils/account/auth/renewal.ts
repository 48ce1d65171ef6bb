import { syncProtectedBiometricRefreshToken } from '@/utils/account/quick-login';
import { tokenRenewalManager } from '@/utils/account/token-renewal';
import { connectionManager } from '@/utils/connection-manager';
import { tokenManager } from '@/utils/credentials/token-manager';
import { setRenewedTokenListener, type TokenPair } from '@/utils/token-refresh';
import { buildSession } from './session';
import type { SessionRefresh } from './session-refresh';
import type { SessionStore } from './session-store';

/** Keeps the session and the timer that renews its token in step, whoever has renewed it. A member's has no such timer. */
export class SessionRenewal {
  constructor(
    private readonly store: SessionStore,
    private readonly refresh: SessionRefresh,
  ) {}

  /** Works until the returned function is called. */
  start(onTokenExpired: () => void): () => void {
    const onTokenRenewed = (pair: TokenPair) => void this.applyRenewedTokens(pair);
    tokenRenewalManager.setCallbacks({ onTokenRenewed, onTokenExpired });
    connectionManager.onAccessTokenRefreshed = onTokenRenewed;
    setRenewedTokenListener(async (refreshToken) => {
      const token = tokenManager.getTokenSync();
      if (token) await this.applyRenewedTokens({ token, refreshToken });
    });
    const stopFollowing = this.followToken();
    return () => {
      stopFollowing();
      tokenRenewalManager.pause();
      tokenRenewalManager.setCallbacks({});
      connectionManager.onAccessTokenRefreshed = null;
    };
  }

  /** Takes over a pair that has been stored already. Resolves when the quick sign-in has it too; never rejects. */
  async applyRenewedTokens({ token, refreshToken }: TokenPair): Promise<void> {
    // The news may come after a sign-out, and must not bring the session back.
    if (tokenManager.getTokenSync() !== token) return;
    this.refresh.clearRefreshRetryTimer();
    const session = buildSession(token, refreshToken);
    this.store.change({ session });
    await syncProtectedBiometricRefreshToken(refreshToken, session.isAnonymous);
  }

  /** A renewal that is on its way finishes: the backend may have spent the refresh token already. */
  pause(): void {
    this.refresh.clearRefreshRetryTimer();
    tokenRenewalManager.pause();
  }

  resume(): void {
    const exp = expOf(tokenManager.getTokenSync());
    if (exp !== null && !this.store.sessionEnding) tokenRenewalManager.start(exp);
  }

  private followToken(): () => void {
    let followed: string | null | undefined;
    const follow = () => {
      const token = this.store.getState().session?.token ?? null;
      if (token === followed) return;
      followed = token;
      const exp = expOf(token);
      if (exp !== null) tokenRenewalManager.start(exp);
      else if (token === null) tokenRenewalManager.stop();
    };
    follow();
    return this.store.subscribe(follow);
  }
}

function expOf(token: string | null): number | null {
  return token === null ? null : tokenRenewalManager.getTokenExp(token);
}
