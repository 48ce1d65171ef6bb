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
 * Whether the backend refused the refresh token, by the status or the code of its reply. A 403 without a code is the
 * word of a firewall before the backend, which blocks a network or a country and knows no tokens.
 */
export function isRefusal(httpStatus: number, code: unknown): boolean {
  return [httpStatus, code].includes(401) || code === 403 || (httpStatus === 403 && typeof code === 'number');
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
