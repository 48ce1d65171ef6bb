/*
 * Asks the service whether an order exists, by the attempt's key or the order's id, and sorts the
 * reply into found, not_found or error. The calls go through guardedCall, so a change of member
 * arrives as an ordinary result, which callers detect in res. Nothing is stored here; callers move
 * the records.
 */
import { logApp } from '@/utils/logger';
import { getPaymentAttempt, getPaymentOrder, type MemberApiResult } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { ATTEMPT_NOT_FOUND } from './codes';
import { guardedCall, type MemberTag } from './member';
import { orderIn, type PaymentOrder } from './order';
import { isUnknownToService, publicErrorCode } from './replies';

export interface Lookup {
  res: MemberApiResult;
  order: PaymentOrder | null;
  /** "not_found" only when the service says in so many words that there is no such order. */
  outcome: 'found' | 'not_found' | 'error';
}

export async function lookUpAttempt(idempotencyKey: string, tag: MemberTag): Promise<Lookup> {
  const res = await guardedCall(tag, (token) => getPaymentAttempt(token, idempotencyKey));
  const order = orderIn(res);
  if (order) return { res, order, outcome: 'found' };
  // Kept strict because a checkout sends its second request on not_found: a failed lookup read
  // that way could lead to a needless create.
  return { res, order, outcome: publicErrorCode(res) === ATTEMPT_NOT_FOUND ? 'not_found' : 'error' };
}

export async function lookUpOrder(orderId: number, tag: MemberTag): Promise<Lookup> {
  const res = await guardedCall(tag, (token) => getPaymentOrder(token, String(orderId)));
  const order = orderIn(res);
  if (order) return { res, order, outcome: 'found' };
  return { res, order, outcome: isUnknownToService(res) ? 'not_found' : 'error' };
}

/** By the order's id when it is known, else by the attempt's key. */
export function lookUp(attempt: { orderId: number | null; idempotencyKey: string }, tag: MemberTag): Promise<Lookup> {
  // While no order id is recorded, the key is the only handle on the attempt.
  return attempt.orderId === null ? lookUpAttempt(attempt.idempotencyKey, tag) : lookUpOrder(attempt.orderId, tag);
}

/** What the log tells of every lookup. */
export function lookupFacts({ res, order, outcome }: Lookup) {
  // The order id is null unless one was found, even in a lookup by id.
  return { httpStatus: res.httpStatus, errCode: purchaseErrorCode(res), outcome, orderId: order?.orderId ?? null };
}

export function logAttemptLookup(lookup: Lookup, occasion: Readonly<Record<string, string | number>>): void {
  logApp(lookup.order ? 'info' : 'warn', '[PURCHASE] attempt.lookup', { ...occasion, ...lookupFacts(lookup) });
}
