import { wallTimeout } from '@/utils/common/deadline';
import { guarded } from '@/utils/common/guarded';
import { computeJwtRemainingSec } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import {
  requestTokenRefresh,
  withRefreshInFlightCoordination,
  type TokenPair,
} from '@/utils/token-refresh';
import { fireMarker } from '@/utils/fire-marker';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';

const TOKEN_FRESHNESS_BUFFER_SEC = 300;
/** How long the caller waits. The request itself goes on, as cutting it off may cost the sign-in. */
const TOKEN_FRESH_REFRESH_DEADLINE_MS = 8_000;

export type FreshnessReason = 'resume' | 'pre_reconnect';

export interface TokenFreshnessResult {
  outcome: 'no_token' | 'fresh_enough' | 'refreshed' | 'refresh_failed';
  remainingSecBefore: number | null;
  remainingSecAfter: number | null;
}

type OnRefreshed = (pair: TokenPair) => void;

const FALLBACK_PATHS: Record<TokenFreshnessResult['outcome'], string> = {
  refreshed: 'refresh_then_reconnect',
  fresh_enough: 'reconnect_with_stale',
  no_token: 'escape_to_failed',
  refresh_failed: 'escape_to_failed',
};

function resultOf(outcome: TokenFreshnessResult['outcome'], before: number | null, after = before): TokenFreshnessResult {
  return { outcome, remainingSecBefore: before, remainingSecAfter: after };
}

function fireTokenFreshnessMarker(reason: FreshnessReason, result: TokenFreshnessResult, hadError: boolean): void {
  const { outcome, remainingSecBefore, remainingSecAfter } = result;
  if (reason === 'resume') {
    const times = { remaining_sec_before: remainingSecBefore, remaining_sec_after: remainingSecAfter };
    fireMarker('sprint54-resume-token-catchup', { reason, ...times, renewal_outcome: outcome });
    return;
  }
  fireMarker('sprint54-reconnect-credential-freshness', {
    jwt_remaining_sec: remainingSecAfter ?? remainingSecBefore,
    ticket_remaining_sec: null,
    fallback_path: FALLBACK_PATHS[outcome],
    renewal_outcome: outcome,
    ...(hadError && { had_error: true }),
  });
}

async function refreshAccessTokenOnce(onRefreshed: OnRefreshed): Promise<void> {
  const label = 'connect_token_freshness';
  const result = await withRefreshInFlightCoordination(label, () => requestTokenRefresh({ revocationSource: label }));
  // Another caller's refresh may answer well after it has stored the pair, and a sign-out may lie between.
  if (result.outcome !== 'refreshed' || result.token !== tokenManager.getTokenSync()) return;
  guarded(() => onRefreshed({ token: result.token, refreshToken: result.refreshToken }));
}

async function check(onRefreshed: OnRefreshed): Promise<TokenFreshnessResult> {
  const token = await tokenManager.getToken();
  if (!token) return resultOf('no_token', null);
  const before = computeJwtRemainingSec(token);
  if (before === null || before > TOKEN_FRESHNESS_BUFFER_SEC) return resultOf('fresh_enough', before);

  // A refresh that overruns goes on, and may still store its pair. The coordinator logs one that fails.
  const refresh = refreshAccessTokenOnce(onRefreshed);
  const isCompleted = await wallTimeout(refresh, TOKEN_FRESH_REFRESH_DEADLINE_MS, 'ensureFreshAccessToken').then(
    () => true,
    () => false,
  );
  const after = await tokenManager.getToken().then(computeJwtRemainingSec, () => before);
  return resultOf(isCompleted && after !== null && after > before ? 'refreshed' : 'refresh_failed', before, after);
}

async function ensureFreshAccessTokenNow(reason: FreshnessReason, onRefreshed: OnRefreshed) {
  const checked = await check(onRefreshed).catch(() => null);
  const result = checked ?? resultOf('refresh_failed', null);
  fireTokenFreshnessMarker(reason, result, checked === null);
  return result;
}

/**
 * Renews an access token that has five minutes or less to live. Never rejects: the caller goes on with
 * whatever token is stored. After a return to the foreground the tunnel has its turn first.
 */
export function ensureFreshAccessToken(reason: FreshnessReason, onRefreshed: OnRefreshed): Promise<TokenFreshnessResult> {
  const run = () => ensureFreshAccessTokenNow(reason, onRefreshed);
  if (reason !== 'resume') return run();
  const cancelled = () => resultOf('refresh_failed', null);
  return mobileResumeCoordinator.schedule('control_plane', 'access-token-catchup', run, cancelled);
}
