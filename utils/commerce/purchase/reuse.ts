/*
 * Decides what a tap that repeats a stored attempt may do: send a request, hand back an order that
 * exists already, or stop with an error. reuseWithoutPost looks the attempt up, lets judge name
 * the verdict, logs it and then acts on it. An order found for the first time goes through
 * refetch, which writes its id into the pending record before reading it again. The member's tag
 * goes along to every read and write of a record.
 */
import { logApp } from '@/utils/logger';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { recordOrder } from './attempt';
import { IDEMPOTENCY_CONFLICT, PENDING_UNCERTAIN } from './codes';
import { lookUp, lookUpOrder, type Lookup } from './lookup';
import { isAccountChanged, type MemberTag } from './member';
import { isTerminal } from './order-rules';
import { checkoutLapsed, clearPending, RECOVER_AUTO_MAX, savePending, triesOf, type PendingOrder } from './pending';
import { neverReachedService } from './replies';
import { localError, submitError, type PurchaseSubmitResult } from './submit-result';
import { isFresh } from './storage';
import { clearTracked } from './tracked';

const LOG = '[PURCHASE] submit.after_wait';
const IN_DOUBT = { uncertain: true };

type Verdict = {
  outcome: 'reuse_order' | 'lookup_only' | 'lookup_then_post' | 'lookup_no_post';
  cause?: 'lapsed' | 'cap';
};

/** "send": nothing stands in the way of a request, under the key of `same` or, without it, under a new one. */
type Reuse = PurchaseSubmitResult | { kind: 'send'; same: PendingOrder | null };

/**
 * The order of these checks matters. A known order id settles the case first; then an absent order
 * is told apart by lapse, refusal and age, and only after that do lastCode and the try count
 * decide. So a fresh refused attempt that the service does not know may be sent again even though
 * it has a lastCode, while one that was not refused stops at lookup_only.
 */
function judge(pending: PendingOrder, lookup: Lookup): Verdict {
  if (pending.orderId !== null) return { outcome: 'reuse_order' };
  const isAbsent = lookup.outcome === 'not_found';
  if (isAbsent && checkoutLapsed(pending)) return { outcome: 'lookup_no_post', cause: 'lapsed' };
  if (isAbsent && (pending.refused || !isFresh(pending))) return { outcome: 'lookup_then_post' };
  if (pending.lastCode) return { outcome: 'lookup_only' };
  if (!isAbsent) return { outcome: 'lookup_no_post' };
  if (triesOf(pending) >= RECOVER_AUTO_MAX) return { outcome: 'lookup_no_post', cause: 'cap' };
  return { outcome: 'lookup_then_post' };
}

/**
 * With an order in hand, errCode is the code that the attempt had stored before; without one it is
 * the code of this lookup's reply.
 */
function logVerdict(pending: PendingOrder, { res, order, outcome: state }: Lookup, verdict: Verdict): void {
  logApp(order ? 'info' : 'warn', LOG, {
    outcome: verdict.outcome,
    state,
    httpStatus: res.httpStatus,
    errCode: order ? (pending.lastCode ?? null) : purchaseErrorCode(res),
    cause: verdict.cause ?? null,
    orderId: order?.orderId ?? pending.orderId,
    count: triesOf(pending),
  });
}

/** An order found by its attempt is read once more by its id before the member is sent to pay it. */
async function refetch(pending: PendingOrder, orderId: number, tag: MemberTag): Promise<PurchaseSubmitResult> {
  // The id is saved before the second read. If that read fails, the next tap finds orderId set and
  // is judged reuse_order instead of searching by attempt again.
  await savePending({ ...pending, orderId }, tag);
  const { res, order, outcome: state } = await lookUpOrder(orderId, tag);
  const facts = { outcome: 'refetch', state, httpStatus: res.httpStatus, errCode: purchaseErrorCode(res), orderId };
  logApp(order ? 'info' : 'warn', LOG, facts);
  if (!order) return isAccountChanged(res) ? submitError(res, IN_DOUBT) : localError(PENDING_UNCERTAIN, IN_DOUBT);
  if (isTerminal(order)) await clearPending(undefined, tag);
  return { kind: 'ok', order, isEarlier: true };
}

/** For a tap that repeats the stored attempt. */
export async function reuseWithoutPost(pending: PendingOrder, tag: MemberTag): Promise<Reuse> {
  // Nothing can have landed, so no lookup is needed and the attempt goes out under its own key.
  if (pending.orderId === null && !pending.mayHaveLanded) {
    logApp('info', LOG, { outcome: 'post' });
    return { kind: 'send', same: pending };
  }
  await clearTracked(undefined, tag);
  // A conflict blocks the tap without asking the service, but only while the record is fresh.
  // After that it takes the lookup path below like the rest.
  if (pending.conflict && isFresh(pending)) {
    logApp('warn', LOG, { outcome: 'conflict', orderId: pending.orderId });
    return localError(IDEMPOTENCY_CONFLICT, IN_DOUBT);
  }
  const lookup = await lookUp(pending, tag);
  const verdict = judge(pending, lookup);
  logVerdict(pending, lookup, verdict);
  const { res, order } = lookup;
  if (order && pending.orderId === null) return refetch(pending, order.orderId, tag);
  if (order) {
    await recordOrder(pending, order, tag);
    return { kind: 'ok', order, isEarlier: true };
  }
  // What the service does not know after half an hour is not going to arrive, and must not hold the member back.
  const isGone = lookup.outcome === 'not_found' && !isFresh(pending);
  // Comes before the verdict is acted on: a stale attempt is judged lookup_then_post too, but must
  // go out under a new key, not its old one.
  if (isGone && !checkoutLapsed(pending)) return { kind: 'send', same: null };
  if (verdict.outcome === 'lookup_then_post') {
    if (pending.refused) return { kind: 'send', same: { ...pending, mayHaveLanded: false } };
    // The try is counted and saved before the request leaves, so one that breaks off still counts
    // towards RECOVER_AUTO_MAX.
    const tried = { ...pending, autoTries: triesOf(pending) + 1 };
    await savePending(tried, tag);
    return { kind: 'send', same: tried };
  }
  return neverReachedService(res) ? submitError(res, IN_DOUBT) : localError(PENDING_UNCERTAIN, IN_DOUBT);
}
