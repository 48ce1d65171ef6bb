/*
 * Turns an attempt in doubt into an order id, or into a failure that says why there is none. It
 * first asks the service by the attempt's idempotency key; a second sending is considered only
 * when that lookup ends with neither an order nor an error. Callers query the returned id
 * themselves. The member's tag travels with the work, and a change of member ends it with the
 * account-changed failure.
 */
import { APP_PAYMENT_ENABLED } from '@/utils/commerce/payment-switch';
import { createErrorKind, submittedOrderIdOf } from '@/utils/commerce/provider-errors';
import { logApp } from '@/utils/logger';
import { fireCheckout } from './checkout';
import { ACCOUNT_CHANGED, ATTEMPT_NOT_FOUND } from './codes';
import { logAttemptLookup, lookUpAttempt } from './lookup';
import { isAccountChanged, memberTag, type MemberTag } from './member';
import { checkoutLapsed, loadPending, savePending, type PendingOrder } from './pending';
import { submitOrderInner } from './plan-order';
import { queryFailure, type QueryFailure } from './query';
import type { SubmitError } from './submit-result';

type Recovered = { ok: true; orderId: number } | QueryFailure;

export function accountChanged(trigger: string): QueryFailure {
  logApp('warn', '[PURCHASE] pending.recover', { trigger, outcome: 'acct_changed' });
  return { ok: false, code: ACCOUNT_CHANGED };
}

/**
 * Null means that the attempt may be sent again. The first reason wins, so a rejected attempt is
 * logged as rejected even at a manual look.
 */
function whyNotResend(pending: PendingOrder, mayResend: boolean): string | null {
  if (pending.lastCode) return 'no_resend_rejected';
  if (checkoutLapsed(pending)) return 'no_resend_lapsed';
  if (!APP_PAYMENT_ENABLED) return 'no_resend_app_off';
  return mayResend ? null : 'no_resend_query';
}

/**
 * A create error can still leave an order behind. The id in the reply comes first, then the one on
 * record, read afresh because the caller's copy is older than the sending.
 */
async function createErrorOrderId({ res }: SubmitError, tag: MemberTag): Promise<number | null> {
  if (createErrorKind(res.data) === null) return null;
  return submittedOrderIdOf(res.data) ?? (await loadPending(tag))?.orderId ?? null;
}

/** Inside the recovery's own hold of the lock. */
async function resend({ checkoutId, draft }: PendingOrder, tag: MemberTag): Promise<Recovered> {
  const result = checkoutId
    ? await fireCheckout({ checkoutId, draft }, tag, 'recovery')
    : await submitOrderInner(draft, tag, 'recovery');
  if (result.kind === 'ok') return { ok: true, orderId: result.order.orderId };
  if (result.kind === 'existing') return { ok: true, orderId: result.orderId };
  // Still in doubt: the record is not cleared here, so a later recovery can look again.
  if (result.kind === 'unknown') return { ok: false, code: 'UNKNOWN' };
  const orderId = await createErrorOrderId(result, tag);
  return orderId === null ? { ok: false, code: result.code ?? 'UNKNOWN' } : { ok: true, orderId };
}

/** Finds the order of an attempt in doubt; when the service says that there is none, may send the attempt again. */
export async function recoverAttempt(
  pending: PendingOrder,
  tag: MemberTag,
  trigger: string,
  { mayResend }: { mayResend: boolean },
): Promise<Recovered> {
  const lookup = await lookUpAttempt(pending.idempotencyKey, tag);
  logAttemptLookup(lookup, { trigger });
  if (isAccountChanged(lookup.res)) return accountChanged(trigger);
  if (lookup.order) {
    const { orderId } = lookup.order;
    // With the id on record, the next recovery queries the order directly instead of looking up
    // the attempt.
    await savePending({ ...pending, orderId }, tag);
    return { ok: true, orderId };
  }
  // An error leaves open whether an order exists, so nothing is sent after it.
  if (lookup.outcome === 'error') return queryFailure(lookup.res);
  const outcome = whyNotResend(pending, mayResend);
  if (outcome) {
    logApp('info', '[PURCHASE] pending.recover', { trigger, outcome, errCode: pending.lastCode ?? null });
    // A rejected attempt answers with its own code; recoverConflict takes either code to mean that
    // there is no order.
    return { ok: false, code: pending.lastCode ?? ATTEMPT_NOT_FOUND };
  }
  // The lookup took time, so the member is compared once more before anything that could create an
  // order.
  return (await memberTag()) === tag ? resend(pending, tag) : accountChanged(trigger);
}
