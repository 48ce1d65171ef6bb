import { asRecord, asText } from '@/utils/common/check';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { handleDeviceSessionRevoked, isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { refreshMember, type MemberApiResult } from '@/utils/member-api';
import { isRefusal, storeRenewed, type RefreshOutcome } from './outcome';
import {
  armMemberRenewalCooldown,
  memberRenewalCooldownBlocks,
  resetMemberRenewalAutoRefetchCount,
} from './renewal-cooldown';

let running: Promise<RefreshOutcome> | null = null;

function explainFailure(result: MemberApiResult, epoch: number): RefreshOutcome {
  if (isDeviceSessionRevoked(result)) {
    void handleDeviceSessionRevoked('member_refresh_401');
    return 'invalid';
  }
  if (result.httpStatus === 429) armMemberRenewalCooldown(result.retryAfterSec ?? 0, epoch);
  return isRefusal(result.httpStatus, result.code) ? 'invalid' : 'retryable';
}

async function refresh(): Promise<RefreshOutcome> {
  // The epoch comes first: whatever changes the session from here on, the outcome is not about the new one.
  const epoch = tokenManager.getMutationEpoch('member');
  const overtaken = () => !tokenManager.isMutationEpoch(epoch, 'member');
  const refreshToken = await tokenManager.getMemberRefreshToken();
  const deviceId = await getDeviceFingerprint();
  if (overtaken()) return 'aborted';
  if (!refreshToken) return 'missing';
  const result = await refreshMember(refreshToken, deviceId);
  if (overtaken()) return 'aborted';
  const data = asRecord(result.data);
  const [token, nextRefreshToken] = [asText(data?.['token']), asText(data?.['refreshToken'])];
  if (!result.ok || !token || !nextRefreshToken) return explainFailure(result, epoch);
  if (!(await storeRenewed('member', epoch, { token, refreshToken: nextRefreshToken }))) return 'aborted';
  resetMemberRenewalAutoRefetchCount();
  return 'refreshed';
}

/** Renews the member tokens. Concurrent callers share one request; during a cooldown none is sent. */
export function tryRefreshMemberToken(): Promise<RefreshOutcome> {
  if (memberRenewalCooldownBlocks()) return Promise.resolve('retryable');
  running ??= refresh()
    .catch((): RefreshOutcome => 'retryable')
    .finally(() => {
      running = null;
    });
  return running;
}
