import type { backendFetch } from '@/utils/backend/fetch';
import { guarded } from '@/utils/common/guarded';
import type { RefreshFlightResult, TokenPair, withRefreshInFlightCoordination } from '@/utils/token-refresh';
import type { ChangePasswordOutcome } from './outcome';
import type { QuickLoginRecoveryResult } from './recovery';
import { buildChangePasswordBody, submitChangePasswordOnce, type Submitted } from './submit';

/** The access token has to outlast the request, a recovery and a second request. */
export const CHANGE_PASSWORD_MIN_TOKEN_REMAINING_MS = 120_000;
const CHANGE_PASSWORD_COORDINATION_ATTEMPTS = 3;

type Recovery = QuickLoginRecoveryResult['reason'] | 'none';

export interface ChangePasswordEnvironment {
  /** Empty when the build has no such route. */
  routeUrl(): string;
  brand(): string;
  pauseBackgroundRefresh(): void;
  resumeBackgroundRefresh(): void;
  ensureFreshSession(): Promise<'ok' | 'invalid' | 'retryable'>;
  /** While a refresh is on its way, this waits for it and does not run the step. */
  coordinate: typeof withRefreshInFlightCoordination;
  readAccessToken(): Promise<string | null>;
  readRefreshToken(): Promise<string | null>;
  getTokenEpoch(): number;
  /** Resolves to false, and stores nothing, when the session has changed since the epoch was taken. */
  storeTokens(pair: TokenPair, epoch: number): Promise<boolean>;
  onTokensReplaced(pair: TokenPair): void;
  fetchImpl: typeof backendFetch;
  recoverRelogin?(epoch: number): Promise<QuickLoginRecoveryResult>;
  mark(kind: ChangePasswordOutcome['kind'], status: number | null, recovery: Recovery): void;
}

interface Passwords {
  currentPassword: string;
  newPassword: string;
}

interface Ending extends Submitted {
  recovery: Recovery;
  /** The pair that has taken the place of the session's, whether or not the password was changed. */
  stored: TokenPair | null;
}

let changePasswordInFlight = false;

export const isChangePasswordInFlight = () => changePasswordInFlight;

function withoutReply(kind: Exclude<ChangePasswordOutcome['kind'], 'success'>): Ending {
  return { outcome: { kind }, status: null, recovery: 'none', stored: null };
}

const pairOf = ({ token, refreshToken }: TokenPair): TokenPair => ({ token, refreshToken });

/** Every refresh waits for this, so nothing in it may wait for a refresh. */
async function submit(env: ChangePasswordEnvironment, url: string, passwords: Passwords): Promise<Ending> {
  const [token, refreshToken] = await Promise.all([env.readAccessToken(), env.readRefreshToken()]);
  if (!token || !refreshToken) return withoutReply('session_invalid');
  const epoch = env.getTokenEpoch();
  const send = (pair: TokenPair) => {
    const body = buildChangePasswordBody(passwords.currentPassword, passwords.newPassword, pair.refreshToken);
    return submitChangePasswordOnce({ fetchImpl: env.fetchImpl, url, accessToken: pair.token, brand: env.brand(), body });
  };

  let ending: Ending = { ...(await send({ token, refreshToken })), recovery: 'none', stored: null };
  if (ending.outcome.kind === 'relogin_required' && env.recoverRelogin) {
    const result = await env.recoverRelogin(epoch).catch(() => ({ status: 'failed', reason: 'uncertain' }) as const);
    if (result.status !== 'recovered') return { ...ending, recovery: result.reason };
    ending = { ...(await send(result)), recovery: result.reason, stored: pairOf(result) };
  }
  if (ending.outcome.kind !== 'success') return ending;
  const pair = pairOf(ending.outcome);
  if (await env.storeTokens(pair, epoch)) return { ...ending, stored: pair };
  return { ...ending, outcome: { kind: 'unknown' }, stored: null };
}

/** The request spends the refresh token, so it takes its turn among the refreshes, and answers them as one. */
async function submitInTurn(env: ChangePasswordEnvironment, url: string, passwords: Passwords): Promise<Ending> {
  const turn: { ending?: Ending } = {};
  const step = async (): Promise<RefreshFlightResult> => {
    turn.ending = await submit(env, url, passwords).catch(() => withoutReply('unknown'));
    return turn.ending.stored ? { outcome: 'refreshed', ...turn.ending.stored } : { outcome: 'aborted' };
  };
  for (let attempt = 0; attempt < CHANGE_PASSWORD_COORDINATION_ATTEMPTS && !turn.ending; attempt += 1) {
    await env.coordinate('change_password', step).catch(() => undefined); // The failure of somebody else's refresh.
  }
  return turn.ending ?? withoutReply('precheck_failed');
}

async function change(env: ChangePasswordEnvironment, passwords: Passwords): Promise<Ending> {
  env.pauseBackgroundRefresh();
  const url = env.routeUrl();
  if (!url) return withoutReply('not_supported');
  const freshness = await env.ensureFreshSession().catch(() => 'retryable');
  if (freshness !== 'ok') return withoutReply(freshness === 'invalid' ? 'session_invalid' : 'precheck_failed');
  return submitInTurn(env, url, passwords);
}

/** Changes the password and keeps the user signed in. It shows nothing and ends no session: the outcome says it all. */
export async function runChangePassword(env: ChangePasswordEnvironment, passwords: Passwords): Promise<ChangePasswordOutcome> {
  if (changePasswordInFlight) {
    env.mark('busy', null, 'none');
    return { kind: 'busy' };
  }
  changePasswordInFlight = true;
  let ending = withoutReply('precheck_failed');
  try {
    ending = await change(env, passwords);
    const { stored } = ending;
    if (stored) guarded(() => env.onTokensReplaced(stored));
    return ending.outcome;
  } finally {
    guarded(() => env.resumeBackgroundRefresh());
    changePasswordInFlight = false;
    env.mark(ending.outcome.kind, ending.status, ending.recovery);
  }
}
