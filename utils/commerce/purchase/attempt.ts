/** The steps that a plan order and a checkout have in common. */
import { randomUuid } from '@/platform/random';
import { noteServerReject } from '@/utils/commerce/payment-switch';
import { asRecord } from '@/utils/common/check';
import { systemClock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { MemberApiResult, OrderDraft } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { DOUBTFUL_CODES, IDEMPOTENCY_CONFLICT, PENDING_UNCERTAIN } from './codes';
import { guardedCall, type MemberTag } from './member';
import type { PaymentOrder } from './order';
import { isTerminal } from './order-rules';
import { clearPending, savePending, type PendingOrder } from './pending';
import { isRefusal, stopCodeOf } from './replies';
import { localError, submitError, type PurchaseSubmitResult } from './submit-result';
import { clearTracked } from './tracked';

/** Who sends. The recovery has looked the attempt up already; the member's tap has not. */
export type Sender = 'member' | 'recovery';

export interface Attempt {
  tag: MemberTag;
  record: PendingOrder;
  /** An earlier request with this key may have made an order, whatever the service says to the next. */
  landedBefore: boolean;
}

export const newIdempotencyKey = (): string => randomUuid();

export function blockedByDoubt(): PurchaseSubmitResult {
  logApp('warn', '[PURCHASE] pending.keep', { errCode: PENDING_UNCERTAIN, httpStatus: 0 });
  return localError(PENDING_UNCERTAIN, { uncertain: true });
}

/** Stores the attempt as one that may land, before anything is sent. `same` is its record from an earlier try. */
export async function beginAttempt(
  what: Pick<PendingOrder, 'draft' | 'checkoutId' | 'previewExpiresAt' | 'previewServerTime'>,
  same: PendingOrder | null,
  tag: MemberTag,
): Promise<Attempt> {
  const origin = same ?? { idempotencyKey: newIdempotencyKey(), orderId: null, savedAt: systemClock.now() };
  const landedBefore = same?.mayHaveLanded ?? false;
  // What the service said to an attempt that came to nothing does not speak for the next request.
  const lastCode = landedBefore ? same?.lastCode : undefined;
  const record = { ...origin, ...what, mayHaveLanded: true, lastCode, refused: undefined };
  await savePending(record, tag);
  await clearTracked(undefined, tag);
  return { tag, record, landedBefore };
}

/** One request to make the order. */
export async function post(
  { road, draft, attempt }: { road: 'order' | 'checkout'; draft: OrderDraft; attempt: 1 | 2 },
  tag: MemberTag,
  call: (token: string) => Promise<MemberApiResult>,
): Promise<MemberApiResult> {
  logApp('info', `[PURCHASE] ${road}.create.fire`, { product: draft.productId, method: draft.paymentMethod, attempt });
  const res = await guardedCall(tag, call);
  const { orderId = null, paymentStatus: payStatus = null } = asRecord(res.data) ?? {};
  const facts = { httpStatus: res.httpStatus, errCode: purchaseErrorCode(res), orderId, payStatus };
  logApp(res.ok ? 'info' : 'warn', `[PURCHASE] ${road}.create.land`, facts);
  return res;
}

/** The record names its order from now on, unless that is over already. */
export function recordOrder(record: PendingOrder, order: PaymentOrder, tag: MemberTag): Promise<void> {
  return isTerminal(order) ? clearPending(undefined, tag) : savePending({ ...record, orderId: order.orderId }, tag);
}

export async function settleCreated({ record, tag }: Attempt, order: PaymentOrder): Promise<PurchaseSubmitResult> {
  await recordOrder({ ...record, lastCode: undefined, conflict: undefined }, order, tag);
  return { kind: 'ok', order };
}

/** Every failure that ends a submission is told to the payment switch. */
export function failWith(res: MemberApiResult, doubt: { uncertain: boolean }): PurchaseSubmitResult {
  noteServerReject(purchaseErrorCode(res), 'order');
  return submitError(res, doubt);
}

/** The request did not get to the service, or never left because the member changed. The key stays for the next try. */
export async function settleUnsent(attempt: Attempt, res: MemberApiResult): Promise<PurchaseSubmitResult> {
  const { record, tag, landedBefore } = attempt;
  if (!landedBefore) await savePending({ ...record, mayHaveLanded: false }, tag);
  return failWith(res, { uncertain: landedBefore });
}

/** Keeps a refused attempt, with what stops it from being sent again, and gives its record. */
export async function keepRefused(
  { record, tag, landedBefore }: Attempt,
  res: MemberApiResult,
  change: Partial<PendingOrder>,
): Promise<PendingOrder> {
  const errCode = purchaseErrorCode(res);
  const kept = {
    ...record,
    ...change,
    lastCode: stopCodeOf(res) ?? record.lastCode,
    refused: (!landedBefore && isRefusal(res) && !DOUBTFUL_CODES.has(errCode)) || undefined,
    conflict: errCode === IDEMPOTENCY_CONFLICT || record.conflict,
  };
  await savePending(kept, tag);
  logApp('warn', '[PURCHASE] pending.keep', { errCode, httpStatus: res.httpStatus });
  return kept;
}
