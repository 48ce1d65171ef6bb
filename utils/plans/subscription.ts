import { asFiniteNumber, asRecord, asText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getMySubscription, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { purchaseErrorCode } from './purchase-error-code';

export interface MemberSubscription {
  /** "ACTIVE", "EXPIRED" or another word; null when the service does not tell. */
  status: string | null;
  validUntil: string | null;
  /** Rises with every change, and so tells whether a purchase has arrived. */
  subscriptionVersion: number | null;
  /** Whether the plan opens tunnels without free traffic. */
  paidVpnAccessEnabled: boolean;
}

/** The subscription that a good reply holds. */
export function readSubscription({ ok, data }: MemberApiResult): MemberSubscription | null {
  const facts = ok ? asRecord(data) : null;
  return (
    facts && {
      status: asText(facts['status']),
      validUntil: asText(facts['validUntil']),
      subscriptionVersion: asFiniteNumber(facts['subscriptionVersion']),
      paidVpnAccessEnabled: facts['paidVpnAccessEnabled'] === true,
    }
  );
}

export function subscriptionKnown(subscription: MemberSubscription | null): boolean {
  return subscription !== null && subscription.status !== null;
}

/** Asks for the member's subscription. Never rejects; `readSubscription` tells what came. */
export async function fetchMySubscription(): Promise<MemberApiResult> {
  const result = await callWithMemberAuth(getMySubscription);
  const { ok, httpStatus } = result;
  logApp(ok ? 'info' : 'warn', '[PURCHASE] api.subscription', {
    httpStatus,
    outcome: ok ? (readSubscription(result)?.status ?? 'null') : purchaseErrorCode(result),
    state: asText(asRecord(result.data)?.['dataStatus']),
  });
  return result;
}
