import { asFiniteNumber, asRecord } from '@/utils/common/check';

/** Of a node whose refusal names no time. */
export const MEMBER_PENDING_BACKOFF_DEFAULT_MS = 30_000;
/** Shortest wait that the service can ask for, and that of the whole account when a refusal names none. */
export const MEMBER_PENDING_BACKOFF_MIN_MS = 5_000;
export const MEMBER_PENDING_BACKOFF_MAX_MS = 60_000;

/** "rate_limited" holds back the whole account, "pending" one node that is still being prepared. */
export type MemberBackoffKind = 'rate_limited' | 'pending';

export interface MemberBackoffWait {
  waitMs: number;
  waitSource: 'server' | 'default';
}

export function resolveMemberPendingWait(refusal: unknown): MemberBackoffWait {
  const askedMs = (asFiniteNumber(asRecord(refusal)?.['retryAfterSeconds']) ?? 0) * 1000;
  if (askedMs <= 0) return { waitMs: MEMBER_PENDING_BACKOFF_DEFAULT_MS, waitSource: 'default' };
  const waitMs = Math.min(Math.max(askedMs, MEMBER_PENDING_BACKOFF_MIN_MS), MEMBER_PENDING_BACKOFF_MAX_MS);
  return { waitMs, waitSource: 'server' };
}

/** Whether such a back-off holds back a connect of this intent. A member who chose a node gets a try at it. */
export function isMemberPendingBackoffIntent(intent: string, kind: MemberBackoffKind = 'pending'): boolean {
  return kind === 'rate_limited' || intent === 'quick';
}

/** Seconds to show to a member who has to wait. */
export function formatMemberPendingRemainSec(remainMs: number): number {
  return Number.isFinite(remainMs) ? Math.max(1, Math.ceil(remainMs / 1000)) : 1;
}
