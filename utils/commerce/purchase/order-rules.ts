/*
 * Judges an order by the words and times the service reported, without asking the service or
 * changing anything. The rules part at the effect kind: a traffic reset is proved by its own quota
 * fields, a plan also by the member's subscription. An order can be neither successful nor over,
 * and is then still open.
 */
import { RESET_STOP_REASONS } from './codes';
import type { PaymentOrder } from './order';

/** For an order, a product or a preview. */
export function isQuotaReset({ effectKind }: { effectKind?: string | null }): boolean {
  return effectKind === 'PERIOD_QUOTA_RESET';
}

export function isPaidAndApplied(order: PaymentOrder): boolean {
  return order.paymentStatus === 'PAID' && order.entitlementStatus === 'APPLIED';
}

/** By the service's own clock: the phone's may be wrong. */
export function isExpiredByTime({ paymentStatus, expiresAt, serverTime }: PaymentOrder): boolean {
  // A missing or unreadable time parses to NaN, and a comparison with NaN is false, so such an
  // order does not expire here. Equal times count as expired.
  return paymentStatus === 'OPEN_UNPAID' && Date.parse(expiresAt ?? '') <= Date.parse(serverTime ?? '');
}

export function canContinuePayment(order: PaymentOrder): boolean {
  if (order.cashierUrl === null) return false;
  // The service's list outranks the status: an empty one forbids paying even while the order is
  // open and in time.
  if (order.availableActions) return order.availableActions.includes('CONTINUE_PAYMENT');
  return order.paymentStatus === 'OPEN_UNPAID' && !isExpiredByTime(order);
}

export function isQuotaResetSuccess(order: PaymentOrder): boolean {
  return (
    isQuotaReset(order) &&
    isPaidAndApplied(order) &&
    order.dataStatus === 'AVAILABLE' &&
    typeof order.providerConfirmedAt === 'string' &&
    order.quotaResetGenerationId !== null &&
    order.quotaAppliedAt !== null
  );
}

/** Whether the member has what he paid for. For a plan, his own subscription must show it too. */
export function isPurchaseSuccess(order: PaymentOrder, memberVer: number | null): boolean {
  if (isQuotaReset(order)) return isQuotaResetSuccess(order);
  // Silence passes where null does not: grantStatus, providerConfirmedAt and appliedAt may be
  // undefined. With appliedSubscriptionVersion 5, a memberVer of 5 or 6 succeeds and 4 does not.
  return (
    isPaidAndApplied(order) &&
    (order.dataStatus ?? 'AVAILABLE') === 'AVAILABLE' &&
    (order.grantStatus === undefined || order.grantStatus === 'APPLIED') &&
    order.providerConfirmedAt !== null &&
    order.appliedAt !== null &&
    order.grantId !== null &&
    order.appliedSubscriptionVersion !== null &&
    memberVer !== null &&
    memberVer >= order.appliedSubscriptionVersion
  );
}

export function isResetStopped(order: PaymentOrder): boolean {
  return isQuotaReset(order) && order.paymentStatus === 'PAID' && RESET_STOP_REASONS.has(order.nonApplicationReason);
}

export function hasEndedUnpaid(order: PaymentOrder): boolean {
  return ['PAYMENT_FAILED', 'EXPIRED'].includes(order.paymentStatus) || isExpiredByTime(order);
}

/** Over, and without success. */
export function isTerminal(order: PaymentOrder): boolean {
  return hasEndedUnpaid(order) || isResetStopped(order);
}
