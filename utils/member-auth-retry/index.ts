import { endUnrenewableSession, handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';
import { failedResult, type MemberApiResult } from '@/utils/member-api';

interface Credential {
  token: string;
  /** Tells later whether the session is still the one of this token. */
  epoch: number;
}

/** Or the error code of a call that cannot be made. A token that cannot be read is not a missing one. */
async function readCredential(): Promise<Credential | 'NO_MEMBER_TOKEN' | 'MEMBER_TOKEN_UNREADABLE'> {
  const epoch = tokenManager.getMutationEpoch('member');
  try {
    const token = await tokenManager.getMemberToken();
    return token ? { token, epoch } : 'NO_MEMBER_TOKEN';
  } catch {
    return 'MEMBER_TOKEN_UNREADABLE';
  }
}

/** A sign-in during the call makes a new session, which the reply is not about. */
function isOfThisSession({ epoch }: Credential): boolean {
  return tokenManager.isMutationEpoch(epoch, 'member');
}

/** The token that has taken the refused one's place. Another session's has not: this call is not its member's. */
async function readSuccessor(refused: Credential): Promise<Credential | 'ACCOUNT_CHANGED' | null> {
  const current = await readCredential();
  if (typeof current === 'string') return null;
  if (current.epoch !== refused.epoch) return 'ACCOUNT_CHANGED';
  return current.token === refused.token ? null : current;
}

async function renew(refused: Credential): Promise<Credential | 'ACCOUNT_CHANGED' | null> {
  // Another call may have renewed the token while this one was on its way.
  const successor = await readSuccessor(refused);
  if (successor || !isOfThisSession(refused)) return successor;
  const outcome = await tryRefreshToken();
  if (outcome === 'refreshed' || outcome === 'aborted') return readSuccessor(refused);
  if (outcome !== 'retryable' && isOfThisSession(refused)) await endUnrenewableSession();
  return null;
}

function endRevokedSession(source: string, credential: Credential): void {
  if (isOfThisSession(credential)) void handleDeviceSessionRevoked(source);
}

/**
 * Runs a member service call with the stored token. When the service refuses the token, it is
 * renewed once and the call repeated once, within the same session. One that was revoked, or cannot be renewed, ends.
 */
export async function callWithMemberAuth(call: (token: string) => Promise<MemberApiResult>): Promise<MemberApiResult> {
  const credential = await readCredential();
  if (typeof credential === 'string') return failedResult(credential);
  const first = await call(credential.token);
  if (first.ok || (first.httpStatus !== 401 && first.code !== 401)) return first;
  if (isDeviceSessionRevoked(first)) {
    endRevokedSession('member_auth_retry', credential);
    return first;
  }
  const renewed = await renew(credential);
  if (!renewed) return first;
  if (typeof renewed === 'string') return failedResult(renewed);
  const second = await call(renewed.token);
  if (!second.ok && isDeviceSessionRevoked(second)) endRevokedSession('member_auth_retry_after_refresh', renewed);
  return second;
}
