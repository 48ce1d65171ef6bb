import { endUnrenewableSession, handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';
import { failedResult, type MemberApiResult } from '@/utils/member-api';

interface Credential {
  token: string;
  /** Tells later whether the session is still the one of this token. */
  epoch: number;
}

async function readCredential(): Promise<Credential | null> {
  const epoch = tokenManager.getMutationEpoch('member');
  try {
    const token = await tokenManager.getMemberToken();
    return token ? { token, epoch } : null;
  } catch {
    return null; // A token that cannot be read is of as much use as none.
  }
}

/** A sign-in during the call makes a new session, which the reply is not about. */
function isOfThisSession({ epoch }: Credential): boolean {
  return tokenManager.isMutationEpoch(epoch, 'member');
}

async function renew(refused: Credential): Promise<Credential | null> {
  // Another call may have renewed the token while this one was on its way.
  const current = await readCredential();
  if (current && current.token !== refused.token) return current;
  const outcome = await tryRefreshToken();
  // An aborted refresh means that somebody else has just changed the tokens.
  if (outcome === 'refreshed' || outcome === 'aborted') return readCredential();
  if (outcome !== 'retryable' && isOfThisSession(refused)) await endUnrenewableSession();
  return null;
}

function endRevokedSession(source: string, credential: Credential): void {
  if (isOfThisSession(credential)) void handleDeviceSessionRevoked(source);
}

/**
 * Runs a member service call with the stored token. When the service refuses the token, it is
 * renewed once and the call repeated once. A session that was revoked, or cannot be renewed, ends.
 */
export async function callWithMemberAuth(call: (token: string) => Promise<MemberApiResult>): Promise<MemberApiResult> {
  const credential = await readCredential();
  if (!credential) return failedResult('NO_MEMBER_TOKEN');
  const first = await call(credential.token);
  if (first.ok || (first.httpStatus !== 401 && first.code !== 401)) return first;
  if (isDeviceSessionRevoked(first)) {
    endRevokedSession('member_auth_retry', credential);
    return first;
  }
  const renewed = await renew(credential);
  if (!renewed) return first;
  const second = await call(renewed.token);
  if (!second.ok && isDeviceSessionRevoked(second)) endRevokedSession('member_auth_retry_after_refresh', renewed);
  return second;
}
