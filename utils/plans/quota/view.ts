/*
 * Turns an unchecked usage reply and the member's subscription into one flat view. The policy
 * class comes first, then expiry, and from both follows whether a period plan is running, on which
 * exhausted and resetEligible depend. Fields of the wrong type become null.
 */
import { asFiniteNumber, asRecord, type JsonRecord } from '@/utils/common/check';
import type { MemberSubscription } from '@/utils/plans/subscription';
import { formatQuotaBytes } from './bytes';

type QuotaPolicyClass = 'V150' | 'LEGACY' | 'UNKNOWN';

const PERIOD_POLICIES = ['ACCOUNT_PERIOD_QUOTA_V1', 'ACCOUNT_PERIOD_150GB_V1'];
const LEGACY_POLICIES = ['', 'RECORD_NO_DEBIT'];
const EXPIRED_REASON = 'SUBSCRIPTION_EXPIRED';

/** What a plan still grants in its period, as every screen reads it. */
export interface QuotaView {
  /** The plan has an amount for each period. */
  policy150: boolean;
  /**
   * An EXPIRED subscription sets it under any policy, the reply's own reason only under a period
   * policy.
   */
  expired: boolean;
  /** A running plan's amount is used up. */
  exhausted: boolean;
  /**
   * The text as sent, not checked to be a number.
   */
  availableBytes: string | null;
  usedBytes: string | null;
  quotaValidUntil: string | null;
  nextRefreshAt: string | null;
  /** More can be bought for this period. */
  resetEligible: boolean;
  resetCount: number | null;
  quotaAmount: string | null;
  nextResetAmount: string | null;
}

/**
 * A name in neither list is UNKNOWN, which quotaView treats like LEGACY, since it asks only for
 * V150.
 */
export function quotaPolicyClass(policy: unknown): QuotaPolicyClass {
  const name = typeof policy === 'string' ? policy.trim() : '';
  if (PERIOD_POLICIES.includes(name)) return 'V150';
  return LEGACY_POLICIES.includes(name) ? 'LEGACY' : 'UNKNOWN';
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
const amountOf = (bytes: unknown) => (bytes === '0' ? null : formatQuotaBytes(bytes));

/**
 * The reasons list counts only when the data is UNAVAILABLE; the reset reason counts with any data
 * status.
 */
function tellsOfExpiry(usage: JsonRecord): boolean {
  const { resetEligibility, dataStatus, reasons } = usage;
  if (asRecord(resetEligibility)?.['reason'] === EXPIRED_REASON) return true;
  return dataStatus === 'UNAVAILABLE' && Array.isArray(reasons) && reasons.includes(EXPIRED_REASON);
}

/** Reads the usage reply, which is outside input, beside the member's subscription. */
export function quotaView(data: unknown, subscription: MemberSubscription | null = null): QuotaView {
  // A reply that is no record leaves the amounts null, yet the subscription can still mark the
  // plan as expired.
  const usage = asRecord(data) ?? {};
  const { availableBytes, dataStatus, resetEligibility, nextResetPolicy } = usage;
  const policy150 = quotaPolicyClass(usage['quotaPolicy']) === 'V150';
  const expired = subscription?.status === 'EXPIRED' || (policy150 && tellsOfExpiry(usage));
  // Keeps exhausted and resetEligible from being true beside expired. Without a subscription,
  // exhausted stays false even at '0' bytes, as it also needs the ACTIVE status.
  const isRunning = policy150 && !expired;
  return {
    policy150,
    expired,
    exhausted:
      isRunning && subscription?.status === 'ACTIVE' && availableBytes === '0' && dataStatus !== 'UNAVAILABLE',
    availableBytes: textOrNull(availableBytes),
    usedBytes: textOrNull(usage['accountUsedBytes']),
    quotaValidUntil: textOrNull(usage['quotaValidUntil']),
    nextRefreshAt: textOrNull(usage['nextRefreshAt']),
    resetEligible: isRunning && asRecord(resetEligibility)?.['eligible'] === true,
    resetCount: asFiniteNumber(usage['resetCount']),
    quotaAmount: amountOf(usage['baseQuotaBytes']),
    nextResetAmount: amountOf(asRecord(nextResetPolicy)?.['periodQuotaBytes']),
  };
}
