import { tokenManager } from '@/utils/credentials/token-manager';
import type { AuthSession } from './session';

/** The member whom the last run of the app left signed in. Null also when a sign-in or a sign-out overtook the reading. */
export async function readMemberSession(): Promise<AuthSession | null> {
  const reading = Promise.all([tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()]);
  // Drops what is left of an account from before the member service. The store works in order, so the reads are first.
  void tokenManager.clearToken();
  const epoch = tokenManager.getMutationEpoch('member');
  const [token, refreshToken] = await reading;
  return token && tokenManager.isMutationEpoch(epoch, 'member') ? { token, refreshToken, isAnonymous: false } : null;
}

/** The stored tokens of a brand without members; null when a sign-in or a sign-out overtook the reading. */
export async function readLegacyTokens(): Promise<{ token: string | null; refreshToken: string | null } | null> {
  const epoch = tokenManager.getMutationEpoch('legacy');
  const [token, refreshToken] = await Promise.all([tokenManager.getToken(), tokenManager.getRefreshToken()]);
  return tokenManager.isMutationEpoch(epoch, 'legacy') ? { token, refreshToken } : null;
}
