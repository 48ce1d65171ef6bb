import { devConsole } from '@/platform/console';
import { tokenRenewalManager } from '@/utils/account/token-renewal';
import { errorMessage } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { tokenManager } from '@/utils/credentials/token-manager';
import { setRenewedTokenListener, type TokenPair } from '@/utils/token-refresh';
import type { SessionEndReason } from '../end-marker';
import type { EndSession } from '../lane';
import type { SessionStore } from '../session-store';
import { applyRenewedTokens, refreshSession } from './refresh';

const AUTH_REFRESH_RETRY_DELAY_MS = 30_000;

/**
 * Keeps the session's token fresh, and the session and the timer for that in step, whoever has renewed it.
 * Trouble that may pass keeps the session, and is tried again.
 */
export class SessionRenewal {
  private readonly retryTimer = createTimerSlot(systemClock);

  constructor(
    private readonly store: SessionStore,
    private readonly endSession: EndSession,
  ) {
    const onTokenRenewed = (pair: TokenPair) => void applyRenewedTokens(store, pair);
    tokenRenewalManager.setCallbacks({ onTokenRenewed, onTokenExpired: () => tokenManager.notifyTokenExpired() });
    connectionManager.onAccessTokenRefreshed = onTokenRenewed;
    setRenewedTokenListener(async (refreshToken) => {
      const token = tokenManager.getTokenSync();
      if (token) await applyRenewedTokens(store, { token, refreshToken });
    });
    this.followToken();
  }

  /** A refused token ends the session for `reason`; `retryLabel` names a failure that is tried again. */
  async renew(reason: SessionEndReason, retryLabel: string): Promise<void> {
    const outcome = await refreshSession(this.store);
    if (outcome === 'retryable') this.retryLater(retryLabel);
    if (outcome === 'invalid') await this.endSession(reason);
  }

  /** For a token that has run out, or was refused. */
  async renewOrEnd(notice: SessionEndReason | null): Promise<void> {
    // Only the timer: a renewal that is on its way may have spent the refresh token already, and is shared below.
    tokenRenewalManager.pause();
    await this.renewUnlessMissing(
      notice ?? 'token_expired_missing_refresh_token',
      () => this.renew(notice ?? 'token_expired_invalid_refresh', 'token_expired_retryable_refresh'),
      'token_expired_exception',
    );
  }

  /** A session ends for want of a refresh token only when there certainly is none. Any trouble is tried again. */
  private async renewUnlessMissing(reason: SessionEndReason, renew: () => Promise<void>, retryLabel: string): Promise<void> {
    const { current } = this.store;
    try {
      const refreshToken = await tokenManager.getRefreshToken();
      if (current.isOver) return;
      await (refreshToken ? renew() : this.endSession(reason));
    } catch (error) {
      devConsole.warn('[Auth] refresh retry failed:', errorMessage(error));
      if (!current.isOver) this.retryLater(retryLabel);
    }
  }

  /** A renewal that is on its way finishes: the backend may have spent the refresh token already. */
  pause(): void {
    this.retryTimer.clear();
    tokenRenewalManager.pause();
  }

  resume(): void {
    if (!this.store.current.isOver) renewInTime(tokenManager.getTokenSync());
  }

  private followToken(): void {
    let followed: string | null = null;
    this.store.subscribe(() => {
      const token = this.store.getState().session?.token ?? null;
      if (token === followed) return;
      followed = token;
      this.retryTimer.clear();
      if (token === null) tokenRenewalManager.stop();
      else renewInTime(token);
    });
  }

  private retryLater(label: string): void {
    if (this.retryTimer.isSet()) return;
    devConsole.warn('[Auth] refresh token 暫時失敗，保留登入狀態並排程重試:', label);
    this.retryTimer.set(AUTH_REFRESH_RETRY_DELAY_MS, () => {
      const renew = () => this.renew('refresh_retry_invalid', 'retryable_refresh_retry');
      void this.renewUnlessMissing('refresh_retry_missing_refresh_token', renew, 'refresh_retry_exception');
    });
  }
}

function renewInTime(token: string | null): void {
  const exp = token === null ? null : tokenRenewalManager.getTokenExp(token);
  if (exp !== null) tokenRenewalManager.start(exp);
}
