import { systemClock } from '@/utils/common/clock';
import { errorMessage } from '@/utils/common/check';
import { at, type Stop } from '@/utils/common/timers';
import { getTokenExp } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import {
  requestTokenRefresh,
  withRefreshInFlightCoordination,
  type RefreshFlightResult,
  type TokenPair,
} from '@/utils/token-refresh';
import { logApp } from '@/utils/logger';

const RENEWAL_BUFFER_MS = 300_000;
const MIN_DELAY_MS = 10_000;
const RETRY_DELAY_MS = 30_000;

interface TokenRenewalCallbacks {
  /** The pair is stored already. */
  onTokenRenewed?(pair: TokenPair): void;
  /** The refresh token was refused for good, or there is none. */
  onTokenExpired?(): void;
}

interface Attempt {
  readonly controller: AbortController;
  /** Of the sign-in that it renews. */
  readonly epoch: number;
  /** Whether a failure is still this manager's to act on. */
  mindsFailure: boolean;
}

/** Null for a time that no calendar holds. */
const isoTime = (ms: number): string | null => new Date(ms).toJSON();

async function refresh(signal: AbortSignal): Promise<RefreshFlightResult> {
  const result = await requestTokenRefresh({ revocationSource: 'token_renewal', signal });
  const { rejection } = result;
  if (rejection && !rejection.isHttpFailure) {
    logApp('warn', '[TokenRenewal] refresh 失敗', { code: rejection.code, msg: rejection.msg });
  }
  return result;
}

/**
 * Renews the access token of a brand without member sign-in shortly before it ends.
 *
 * The backend spends the refresh token when the request arrives, so an aborted request costs the
 * sign-in. Only the end of that sign-in may therefore abort one.
 */
export class TokenRenewalManager {
  readonly getTokenExp = getTokenExp;
  private callbacks: TokenRenewalCallbacks = {};
  private renewalTimer: Stop | null = null;
  private attempt: Attempt | null = null;

  setCallbacks(callbacks: TokenRenewalCallbacks): void {
    this.callbacks = callbacks;
  }

  /** Takes the token's end in seconds since the epoch. */
  start(exp: number): void {
    if (this.attempt && !tokenManager.isMutationEpoch(this.attempt.epoch, 'legacy')) this.stop();
    this.pause();
    const now = Date.now();
    const delayMs = Math.max(exp * 1000 - RENEWAL_BUFFER_MS - now, MIN_DELAY_MS);
    logApp('info', '[TokenRenewal] 啟動', { expiresAt: isoTime(exp * 1000), renewAt: isoTime(now + delayMs), delayMs });
    this.arm(delayMs);
  }

  /** Until the next `start`. A request on its way finishes: its new pair is reported, its failure is not. */
  pause(): void {
    this.clearTimerOnly();
    if (this.attempt) this.attempt.mindsFailure = false;
  }

  /** For the end of a sign-in: also aborts a request on its way. */
  stop(): void {
    this.clearTimerOnly();
    this.attempt?.controller.abort();
    this.attempt = null;
  }

  private clearTimerOnly(): void {
    this.renewalTimer?.();
    this.renewalTimer = null;
  }

  private arm(delayMs: number): void {
    this.clearTimerOnly();
    this.renewalTimer = at(Date.now() + delayMs, () => void this.handleRenewal(), systemClock);
  }

  private scheduleRetry(reason: 'shared_retryable' | 'exception'): void {
    logApp('warn', '[TokenRenewal] refresh 暫時失敗，排程重試', { reason, retryInMs: RETRY_DELAY_MS });
    this.arm(RETRY_DELAY_MS);
  }

  private async handleRenewal(): Promise<void> {
    this.clearTimerOnly();
    if (this.attempt) {
      // An earlier request is still on its way, and stands in for this one.
      this.attempt.mindsFailure = true;
      return;
    }
    logApp('info', '[TokenRenewal] 開始 refresh');
    const controller = new AbortController();
    const attempt: Attempt = { controller, epoch: tokenManager.getMutationEpoch('legacy'), mindsFailure: true };
    const isCurrent = () => this.attempt === attempt && tokenManager.isMutationEpoch(attempt.epoch, 'legacy');
    this.attempt = attempt;
    try {
      const result = await withRefreshInFlightCoordination('token_renewal', () => refresh(controller.signal));
      if (!isCurrent()) return;
      if (result.outcome === 'refreshed') this.takeRenewed(result);
      else if (attempt.mindsFailure) this.takeFailure(result.outcome);
    } catch (error) {
      if (!isCurrent() || !attempt.mindsFailure) return;
      logApp('error', '[TokenRenewal] refresh 異常', { error: errorMessage(error) });
      this.scheduleRetry('exception');
    } finally {
      if (this.attempt === attempt) this.attempt = null;
    }
  }

  private takeRenewed({ token, refreshToken }: TokenPair): void {
    logApp('info', '[TokenRenewal] refresh 成功');
    const exp = getTokenExp(token);
    if (exp !== null) this.start(exp);
    this.callbacks.onTokenRenewed?.({ token, refreshToken });
  }

  private takeFailure(outcome: RefreshFlightResult['outcome']): void {
    if (outcome === 'retryable') this.scheduleRetry('shared_retryable');
    if (outcome !== 'invalid' && outcome !== 'missing') return;
    logApp('warn', '[TokenRenewal] refresh token 已失效或不存在');
    this.callbacks.onTokenExpired?.();
  }
}

export const tokenRenewalManager = new TokenRenewalManager();
