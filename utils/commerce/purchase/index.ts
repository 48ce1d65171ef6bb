/**
 * Buying so that a member never pays twice and never loses sight of an order. An attempt is stored
 * with its key before the first request leaves, every reply moves that record, and the recovery
 * follows up whatever is left in doubt. Nothing here rejects.
 */
export type { OrderDraft } from '@/utils/member-api';
export { submitCheckout } from './checkout';
export {
  ACCOUNT_CHANGED,
  ATTEMPT_NOT_FOUND,
  CHECKOUT_EXISTING_CODES,
  CHECKOUT_STALE_CODES,
  IDEMPOTENCY_CONFLICT,
  ORDER_PENDING_RECOVERY,
  PENDING_UNCERTAIN,
  QUOTA_BLOCK_CODES,
  RECOVER_CAP,
  RESET_STOP_REASONS,
} from './codes';
export { PURCHASE_LOCALE } from './draft';
export { ATTEMPT_LEDGER_MAX } from './ledger';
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
export { clearPending, loadPending, RECOVER_AUTO_MAX, savePending, type PendingOrder } from './pending';
export { submitOrder } from './plan-order';
export { previewPurchase, readPreview, type CheckoutPreview } from './preview';
export { queryOrder, type OrderQueryResult } from './query';
export { coldRecover, recoverPending, type ColdRecoverResult } from './recover-shared';
export { rateLimitRetryAfter } from './replies';
export type { PurchaseSubmitResult, SubmitError } from './submit-result';
export { saveTracked } from './tracked';
