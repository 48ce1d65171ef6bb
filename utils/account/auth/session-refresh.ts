/*
 * Exchanges a refresh token for a new session and decides what a failure means. A renewal notes
 * the session generation and the token epoch, asks the backend through the shared in-flight
 * coordination, stores the new pair, and only then shows the session to the screens. Its outcome
 * steers the rest: an invalid token ends the session, a passing trouble arms one retry after 30
 * seconds, and an aborted renewal changes nothing. The checks after each wait keep a late reply
 * from touching a session that has since ended or been replaced.
 */
import { registerPushToken } from '@/utils/account/push-registration';
import { syncProtectedBiometricRefreshToken } from '@/utils/account/quick-login';
import { ApiError, apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { errorMessage } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { storeRenewed, withRefreshInFlightCoordination, type RefreshFlightResult } from '@/utils/token-refresh';
import type { SessionEndReason } from './end-marker';
import { buildSession, isAllowed, sessionOfReply } from './session';
import type { SessionStore } from './session-store';

const AUTH_REFRESH_RETRY_DELAY_MS = 30_000;

type SessionRefreshOutcome = 'restored' | 'aborted' | 'invalid' | 'retryable';

/** Only the backend's own word counts. A bare HTTP 401 or 403 may come from a box on the way. */
export function isFinalRefreshFailure({ code }: ApiError): boolean {
  return code === 401 || code === 403;
}

/**
 * Turns a rejection into a result. An error that is no ApiError, such as a broken connection, can
 * be retried; an ApiError is final only with code 401 or 403, so code 500 is retried too.
 */
function explainFailure(error: unknown): RefreshFlightResult {
  if (!(error instanceof ApiError)) {
    console.warn('[Auth] refresh token 恢復登入暫時失敗:', errorMessage(error));
    return { outcome: 'retryable' };
  }
  const isFinal = isFinalRefreshFailure(error);
  console.warn(isFinal ? '[Auth] refresh token 已失效:' : '[Auth] refresh token 暫時不可用:', error.msg);
  return { outcome: isFinal ? 'invalid' : 'retryable' };
}

/** Renews the session of a brand without members. Trouble that may pass keeps the session, and is tried again. */
export class SessionRefresh {
  private retryTimer: ReturnType<typeof setTimeout> | null = null;
  /**
   * Covers the time when the timer has fired and its request is still open: retryTimer is null by
   * then and could not hold off a second retry.
   */
  private isRetrying = false;

  constructor(
    private readonly store: SessionStore,
    private readonly endSession: (reason: SessionEndReason) => Promise<void>,
  ) {}

  /** A refused token ends the session for `reason`; `retryLabel` names a failure that is tried again. */
  async renew(refreshToken: string, reason: SessionEndReason, retryLabel: string): Promise<void> {
    const outcome = await this.refreshSessionWithToken(refreshToken);
    if (outcome === 'retryable') this.scheduleRefreshRetry(retryLabel);
    if (outcome === 'invalid') await this.endSession(reason);
  }

  clearRefreshRetryTimer(): void {
    if (this.retryTimer !== null) clearTimeout(this.retryTimer);
    this.retryTimer = null;
  }

  async refreshSessionWithToken(refreshToken: string): Promise<SessionRefreshOutcome> {
    const { store } = this;
    if (store.sessionEnding) return 'aborted';
    const generation = store.sessionGeneration;
    const epoch = tokenManager.getMutationEpoch('legacy');
    const hasEnded = () => store.sessionEnding || store.sessionGeneration !== generation;
    // True once the session has ended or changed, or someone else has altered the stored tokens.
    // It is a function because the answer can change during each wait.
    const isOvertaken = () => hasEnded() || !tokenManager.isMutationEpoch(epoch, 'legacy');

    const ask = async (): Promise<RefreshFlightResult> => {
      const path = apiRoutes[ROUTE_KEYS.tokenRefreshRoute];
      const session = sessionOfReply(await apiFetch(path, { refreshToken }, { silent: true }));
      // A reply that yields no usable session is treated like a refused token, not retried.
      if (!session || !isAllowed(session)) return { outcome: 'invalid' };
      if (isOvertaken()) return { outcome: 'aborted' };
      // A reply without a refresh token leaves the old one in use.
      const pair = { token: session.token, refreshToken: session.refreshToken ?? refreshToken };
      await storeRenewed('legacy', epoch, pair);
      // Storing takes time, and a sign-out may have come meanwhile, so the question is asked
      // again.
      return isOvertaken() ? { outcome: 'aborted' } : { outcome: 'refreshed', ...pair };
    };
    // The catch sits inside the shared flight, so whoever waits on it gets an outcome and not a
    // rejection. The pair is read from the result because it may come from a renewal that another
    // caller began.
    const result = await withRefreshInFlightCoordination('auth_context_restore', () => ask().catch(explainFailure));

    // A late failure is about the old session: it must neither end the next one nor arm a retry.
    if (isOvertaken()) return 'aborted';
    // With no refresh token there is nothing to try again, so "missing" ends the session like a
    // refusal.
    if (result.outcome !== 'refreshed') return result.outcome === 'missing' ? 'invalid' : result.outcome;
    const session = buildSession(result.token, result.refreshToken);
    if (!isAllowed(session)) return 'invalid';
    store.change({ session });
    await syncProtectedBiometricRefreshToken(session.refreshToken, session.isAnonymous);
    console.log('[Auth] 使用 refresh token 恢復登入成功');
    if (!session.isAnonymous) void registerPushToken();
    return 'restored';
  }

  private scheduleRefreshRetry(label: string): void {
    // One retry at a time: a further failure neither adds a timer nor puts off the one that is
    // set.
    if (this.retryTimer !== null || this.isRetrying) return;
    console.warn('[Auth] refresh token 暫時失敗，保留登入狀態並排程重試:', label);
    this.retryTimer = setTimeout(() => {
      this.retryTimer = null;
      this.isRetrying = true;
      void this.retry().then((nextLabel) => {
        // Has to be cleared before the next call, whose guard would otherwise drop the retry and
        // end the chain.
        this.isRetrying = false;
        if (nextLabel) this.scheduleRefreshRetry(nextLabel);
      });
    }, AUTH_REFRESH_RETRY_DELAY_MS);
  }

  /** Resolves to the label of the next retry, when one is needed. */
  private async retry(): Promise<string | null> {
    try {
      // Read anew, since the token may have been replaced during the 30 seconds.
      const refreshToken = await tokenManager.getRefreshToken();
      const outcome = refreshToken ? await this.refreshSessionWithToken(refreshToken) : 'missing';
      if (outcome === 'missing') await this.endSession('refresh_retry_missing_refresh_token');
      if (outcome === 'invalid') await this.endSession('refresh_retry_invalid');
      // "aborted" yields null as well: the session this retry was for is gone, so the chain stops.
      return outcome === 'retryable' ? 'retryable_refresh_retry' : null;
    } catch (error) {
      console.warn('[Auth] refresh retry failed:', errorMessage(error));
      // Also reached when ending the session throws, so that is attempted again after the next
      // delay.
      return 'refresh_retry_exception';
    }
  }
}
