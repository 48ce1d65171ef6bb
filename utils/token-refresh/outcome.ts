import { tokenManager, type TokenLane } from '@/utils/credentials/token-manager';

export interface TokenPair {
  token: string;
  refreshToken: string;
}

/**
 * - refreshed: new tokens are stored
 * - aborted: a sign-in, a sign-out or another refresh won meanwhile; nothing was stored
 * - invalid: the backend refused the refresh token
 * - missing: there is no refresh token
 * - retryable: anything else, such as a network failure or a token that cannot be read
 */
export type RefreshOutcome = 'refreshed' | 'aborted' | 'invalid' | 'missing' | 'retryable';

export type RefreshFlightResult =
  | ({ outcome: 'refreshed' } & TokenPair)
  | { outcome: Exclude<RefreshOutcome, 'refreshed'> };

/**
 * Whether the backend refused the refresh token, by the status or the code of its reply. A bare status, without the
 * backend's own code, may come from anything on the way and refuses nothing.
 */
export function isRefusal(httpStatus: number, code: unknown): boolean {
  return typeof code === 'number' && code !== 0 && [httpStatus, code].some((one) => one === 401 || one === 403);
}

/** Stores the pair unless the lane has changed since the epoch was taken. */
export async function storeRenewed(
  lane: TokenLane,
  expectedEpoch: number,
  { token, refreshToken }: TokenPair,
): Promise<boolean> {
  const options = { expectedEpoch };
  const writes =
    lane === 'member'
      ? [tokenManager.setMemberToken(token, options), tokenManager.setMemberRefreshToken(refreshToken, options)]
      : [tokenManager.setToken(token, options), tokenManager.setRefreshToken(refreshToken, options)];
  const stored = await Promise.all(writes);
  return !stored.includes(false) && tokenManager.isMutationEpoch(expectedEpoch, lane);
}
