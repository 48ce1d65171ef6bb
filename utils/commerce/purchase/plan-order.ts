import { createErrorKind, submittedOrderIdOf } from '@/utils/commerce/provider-errors';
import { systemClock } from '@/utils/common/clock';
import { createPaymentOrder, type MemberApiResult, type OrderDraft } from '@/utils/member-api';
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
import { CHECKOUT_EXISTING_CODES, CREATE_REJECT_CODES, ORDER_PENDING_RECOVERY } from './codes';
import { sameDraft } from './draft';
import { submitInTurn } from './entrance';
import type { MemberTag } from './member';
import { orderIn } from './order';
import { clearPending, isInDoubt, loadPending, type PendingOrder } from './pending';
import { settleCreateError } from './provider-error';
import { loadSettled, lookUpRefused } from './refused';
import { neverReachedService, publicErrorCode, replyMayHaveLanded } from './replies';
import { reuseWithoutPost } from './reuse';
import { unknownResult, type PurchaseSubmitResult } from './submit-result';

async function settleRefusal(attempt: Attempt, res: MemberApiResult): Promise<PurchaseSubmitResult> {
  const { record, tag, landedBefore } = attempt;
  const code = publicErrorCode(res);
  if (CREATE_REJECT_CODES.has(code) && !landedBefore) {
    await clearPending(undefined, tag);
    return failWith(res, { uncertain: false });
  }
  const namesOrder = CHECKOUT_EXISTING_CODES.has(code) || code === ORDER_PENDING_RECOVERY;
  const named = namesOrder ? submittedOrderIdOf(res.data) : null;
  const kept = await keepRefused(attempt, res, { orderId: named ?? record.orderId });
  const lookup = kept.refused && (await lookUpRefused(kept, tag, 'reject'));
  if (lookup?.order) return settleCreated(attempt, lookup.order);
  return failWith(res, { uncertain: lookup?.outcome !== 'not_found' });
}

async function send(attempt: Attempt, count: 1 | 2): Promise<PurchaseSubmitResult> {
  const { draft, idempotencyKey } = attempt.record;
  const create = (token: string) => createPaymentOrder(token, draft, idempotencyKey);
  const res = await post({ road: 'order', draft, attempt: count }, attempt.tag, create);
  const order = orderIn(res);
  if (order) return settleCreated(attempt, order);
  const providerError = createErrorKind(res.data);
  if (providerError) return settleCreateError(attempt, res, providerError);
  // Silence is worth a second request; a service that answers with a failure of its own is not.
  if (res.errorCode === 'TIMEOUT' && count === 1) return send({ ...attempt, landedBefore: true }, 2);
  if (replyMayHaveLanded(res)) return unknownResult(res);
  return neverReachedService(res) ? settleUnsent(attempt, res) : settleRefusal(attempt, res);
}

/** The caller holds the member's submit lock. `atTap` is the record as it was before he waited for that. */
export async function submitOrderInner(
  draft: OrderDraft,
  tag: MemberTag,
  sender: Sender,
  atTap: PendingOrder | null = null,
): Promise<PurchaseSubmitResult> {
  const pending = await loadSettled(tag);
  const known = pending ?? atTap;
  const same = known && sameDraft(known.draft, draft) ? known : null;
  if (pending && !same && isInDoubt(pending)) return blockedByDoubt();
  if (!same || sender === 'recovery') return send(await beginAttempt({ draft }, same, tag), 1);
  const reuse = await reuseWithoutPost(same, tag);
  if (reuse.kind !== 'send') return reuse;
  // The record's life starts anew, or the recovery would drop as too old an attempt that has only just been sent.
  const again = reuse.same && { ...reuse.same, savedAt: systemClock.now() };
  return send(await beginAttempt({ draft }, again, tag), 1);
}

/** Orders a product that needs no preview. */
export function submitOrder(draft: OrderDraft): Promise<PurchaseSubmitResult> {
  // The tap means the attempt that is open now. A recovery ahead in line may find it paid and forget it.
  const atTap = loadPending();
  return submitInTurn('submit', async (tag) => submitOrderInner(draft, tag, 'member', await atTap));
}
