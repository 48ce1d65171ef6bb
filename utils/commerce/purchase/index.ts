/**
 * Buying so that a member never pays twice and never loses sight of an order. An attempt is stored
 * with its key before the first request leaves, every reply moves that record, and the recovery
 * follows up whatever is left in doubt. Nothing here rejects. The records themselves are the engine's own.
 */
export type { OrderDraft } from '@/utils/member-api';
export { submitCheckout } from './checkout';
export {
  CHECKOUT_EXISTING_CODES,
  IDEMPOTENCY_CONFLICT,
  ORDER_PENDING_RECOVERY,
  PENDING_UNCERTAIN,
} from './codes';
export { PURCHASE_LOCALE } from './draft';
export { readOrder, type PaymentOrder } from './order';
export {
  canContinuePayment,
  hasEndedUnpaid,
  isExpiredByTime,
  isPaidAndApplied,
  isPurchaseSuccess,
  isQuotaReset,
  isQuotaResetSuccess,
  isResetStopped,
} from './order-rules';
export { submitOrder } from './plan-order';
export { previewPurchase, readPreview, type CheckoutPreview } from './preview';
export { queryOrder, type OrderAnswer, type OrderQueryResult } from './query';
export { coldRecover, recoverPending } from './recover-shared';
export { rateLimitRetryAfter } from './replies';
export type { PurchaseSubmitResult, SubmitError } from './submit-result';
export { saveTracked } from './tracked';
