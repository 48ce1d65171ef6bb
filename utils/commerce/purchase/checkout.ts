/*
 * Sends a confirmed checkout and turns the reply into a result, moving the stored record along
 * before it answers. Under the member's lock, fireCheckout deals with an earlier attempt, stores
 * the new one and hands it to send. A named order or an unsent request is settled there at once, a
 * refusal goes to settleRefusal, and an unclear reply is looked up by the attempt's key before a
 * possible second request. The landedBefore flag travels with the attempt, so that a later refusal
 * cannot dismiss an earlier request.
 */
import { createErrorKind, submittedOrderIdOf } from '@/utils/commerce/provider-errors';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { logApp } from '@/utils/logger';
import { createCheckoutOrder, type CheckoutOrder, type MemberApiResult } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import {
  beginAttempt,
  blockedByDoubt,
  failWith,
  keepRefused,
  post,
  settleCreated,
  settleUnsent,
  type Attempt,
  type Sender,
} from './attempt';
import {
  CHECKOUT_EXISTING_CODES,
  CHECKOUT_REJECT_CODES,
  CHECKOUT_STALE_CODES,
  ORDER_PENDING_RECOVERY,
  QUOTA_BLOCK_CODES,
} from './codes';
import { submitInTurn } from './entrance';
import { parkAttempt } from './ledger';
import { logAttemptLookup, lookUpAttempt } from './lookup';
import { isAccountChanged, type MemberTag } from './member';
import { orderIn } from './order';
import { clearPending, isInDoubt, type PendingOrder } from './pending';
import type { CheckoutPreview } from './preview';
import { settleCreateError } from './provider-error';
import { loadSettled, lookUpRefused } from './refused';
import { neverReachedService, publicErrorCode, replyMayHaveLanded } from './replies';
import { reuseWithoutPost } from './reuse';
import { submitError, unknownResult, type PurchaseSubmitResult } from './submit-result';
import { saveTracked } from './tracked';

type Checkout = { checkoutId: string } & Pick<PendingOrder, 'draft' | 'previewExpiresAt' | 'previewServerTime'>;

/** In this order, so that one record names the order at every moment. */
async function trackInstead(orderId: number, tag: MemberTag): Promise<void> {
  await saveTracked(orderId, tag);
  await clearPending(undefined, tag);
}

async function settleRefusal(attempt: Attempt, res: MemberApiResult): Promise<PurchaseSubmitResult> {
  const { record, tag, landedBefore } = attempt;
  const publicCode = publicErrorCode(res);
  const errCode = purchaseErrorCode(res);
  const code = errCode ?? 'UNKNOWN';
  // Null also when the refusal names no usable id; the attempt then goes on to the lookup below.
  const existing = CHECKOUT_EXISTING_CODES.has(publicCode) ? submittedOrderIdOf(res.data) : null;
  if (existing !== null) {
    await trackInstead(existing, tag);
    logApp('warn', '[PURCHASE] checkout.existing', { errCode, orderId: existing });
    return { kind: 'existing', orderId: existing, code };
  }

  // PRODUCT_UNAVAILABLE on a first request is definitive and stores mayHaveLanded as false. The
  // same code on a second request, after a 503, leaves it true, because it says nothing about the
  // first.
  const isDefinitive = CHECKOUT_REJECT_CODES.has(publicCode) && !landedBefore;
  const named = publicCode === ORDER_PENDING_RECOVERY ? submittedOrderIdOf(res.data) : null;
  // Saved before the lookup, so that the code and a named id are on record even if the lookup
  // fails or the app ends meanwhile.
  const kept = await keepRefused(attempt, res, { orderId: named ?? record.orderId, mayHaveLanded: !isDefinitive });
  const lookup = await lookUpRefused(kept, tag, named === null ? 'reject' : 'reject_id');
  if (lookup.order) {
    const { orderId } = lookup.order;
    await trackInstead(orderId, tag);
    logApp('warn', '[PURCHASE] checkout.existing', { errCode, orderId, outcome: 'attempt' });
    return { kind: 'existing', orderId, code };
  }
  // A refusal with an unlisted code is settled only once the lookup finds no order. The codes in
  // DOUBTFUL_CODES never set "refused", so for them an empty lookup is not enough.
  const isSettled = isDefinitive || (kept.refused === true && lookup.outcome === 'not_found');
  // These codes affect only the answer given to the member; the record has been stored already.
  const isExplained = CHECKOUT_STALE_CODES.has(publicCode) || QUOTA_BLOCK_CODES.has(publicCode);
  return failWith(res, { uncertain: !isSettled && !isExplained });
}

async function send(attempt: Attempt, body: CheckoutOrder, count: 1 | 2): Promise<PurchaseSubmitResult> {
  const { record, tag } = attempt;
  const create = (token: string) => createCheckoutOrder(token, body);
  const res = await post({ road: 'checkout', draft: record.draft, attempt: count }, tag, create);
  const order = orderIn(res);
  if (order) return settleCreated(attempt, order);
  const providerError = createErrorKind(res.data);
  if (providerError) return settleCreateError(attempt, res, providerError);
  if (neverReachedService(res)) return settleUnsent(attempt, res);
  // Whatever passes this line, such as a 503 or a time-out, may have made an order that the reply
  // does not show.
  if (!replyMayHaveLanded(res)) return settleRefusal(attempt, res);

  const lookup = await lookUpAttempt(record.idempotencyKey, tag);
  logAttemptLookup(lookup, { attempt: count });
  if (lookup.order) return settleCreated(attempt, lookup.order);
  // The lookup did not run as this member, so the fate of the request stays open and nothing more
  // may be sent.
  if (isAccountChanged(lookup.res)) return submitError(lookup.res, { uncertain: true });
  // A lookup that merely failed proves nothing, and allows no second request.
  if (lookup.outcome === 'not_found' && count === 1) return send({ ...attempt, landedBefore: true }, body, 2);
  // The record needs no change: beginAttempt stored it with mayHaveLanded true, so a later tap or
  // the recovery can take it up.
  return unknownResult(res);
}

/** A checkout in doubt makes way by going into the ledger; a plan order in doubt does not. */
async function makesWay(pending: PendingOrder, tag: MemberTag): Promise<boolean> {
  if (!isInDoubt(pending)) return true;
  const { checkoutId } = pending;
  // Parking fails when the ledger is full or cannot be written. The checkout then stays pending
  // and the new one is blocked.
  return checkoutId !== undefined && parkAttempt({ ...pending, checkoutId }, tag);
}

/** The caller holds the member's submit lock. */
export async function fireCheckout(checkout: Checkout, tag: MemberTag, sender: Sender): Promise<PurchaseSubmitResult> {
  const { checkoutId } = checkout;
  const pending = await loadSettled(tag);
  const same = pending?.checkoutId === checkoutId ? pending : null;
  // Must come before beginAttempt, which overwrites the only pending record and would lose the key
  // of a checkout in doubt.
  if (pending && !same && !(await makesWay(pending, tag))) return blockedByDoubt();
  // A tap on the same checkout may be answered from its record or a lookup. Otherwise reuse.same
  // decides whether the old key is used again or a new one is drawn.
  const reuse = same && sender === 'member' ? await reuseWithoutPost(same, tag) : { kind: 'send' as const, same };
  if (reuse.kind !== 'send') return reuse;
  const attempt = await beginAttempt(checkout, reuse.same, tag);
  const { idempotencyKey } = attempt.record;
  return send(attempt, { checkoutId, deviceId: await getDeviceFingerprint(), idempotencyKey }, 1);
}

/** Orders what the member has seen in a preview and confirmed. */
export function submitCheckout(preview: CheckoutPreview): Promise<PurchaseSubmitResult> {
  const { checkoutId, input, expiresAt, serverTime } = preview;
  // Times that the preview does not give are left out, not stored as null.
  const checkout = {
    checkoutId,
    draft: input,
    ...(expiresAt !== null && { previewExpiresAt: expiresAt }),
    ...(serverTime !== null && { previewServerTime: serverTime }),
  };
  return submitInTurn('checkout', (tag) => fireCheckout(checkout, tag, 'member'));
}
