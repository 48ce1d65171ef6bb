import { asRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getMyUsage, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { isMoreBytes } from './bytes';
import { quotaView } from './view';

/** Asks for the traffic that the member used in this period. Never rejects. */
export async function fetchUsage(): Promise<MemberApiResult> {
  const result = await callWithMemberAuth(getMyUsage);
  const { ok, httpStatus, errorCode } = result;
  const view = ok ? quotaView(result.data) : null;
  const dataStatus = asRecord(result.data)?.['dataStatus'];
  logApp(ok ? 'info' : 'warn', '[QUOTA] api.usage', {
    httpStatus,
    outcome: ok ? 'ok' : errorCode,
    state: ok ? (typeof dataStatus === 'string' ? dataStatus : 'null') : null,
    policy150: view?.policy150 ?? null,
    zero: view && view.availableBytes === '0',
    expired: view?.expired ?? null,
    eligible: view?.resetEligible ?? null,
  });
  return result;
}

/** Notes in the log when more traffic is left than at the last look. */
export function logUsageIncrease(
  holder: { lastAvailableBytes: string | null },
  after: string | null,
  trigger: string,
): void {
  if (after === null) return;
  const before = holder.lastAvailableBytes;
  holder.lastAvailableBytes = after;
  if (before !== null && isMoreBytes(after, before)) logApp('info', '[QUOTA] usage.increased', { before, after, trigger });
}
