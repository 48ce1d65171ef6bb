/*
 * Decides what a refusal means for the checkout screen: which message it shows, which ways on it
 * offers, and whether the screen is locked, blocked or loaded again. Both entry points word the
 * refusal, pass it to heed for the changes in the store, and return the message for the caller to
 * set. A submit takes more care than a preview, since an order may exist although the reply was an
 * error.
 */
import { openOrderLimitParams, orderView } from '@/utils/commerce/order-view';
import { PAYMENT_DISABLED } from '@/utils/commerce/payment-switch';
import {
  createErrorKind,
  PAYMENT_CREATE_UNKNOWN,
  PAYMENT_PROVIDER_REJECTED,
  PROVIDER_UNKNOWN_TEXT,
  showsOriginalNote,
} from '@/utils/commerce/provider-errors';
import {
  CHECKOUT_EXISTING_CODES,
  IDEMPOTENCY_CONFLICT,
  ORDER_PENDING_RECOVERY,
  PENDING_UNCERTAIN,
  type PaymentOrder,
  type SubmitError,
} from '@/utils/commerce/purchase';
import type { MemberApiResult } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import type { CheckoutContext } from './context';
import { errorText, isQuotaBlockCode, isStaleCode, ORDER_FAILED_TEXT } from './error-text';
import { loadCheckout } from './load';
import { problem, type CheckoutMessage } from './state';

/** Refusals that the member's orders explain. */
const ORDERS_LINK_CODES: ReadonlySet<string | null> = new Set([
  'OPEN_ORDER_LIMIT_REACHED',
  'ORDER_CREATE_RATE_LIMITED',
  IDEMPOTENCY_CONFLICT,
  ORDER_PENDING_RECOVERY,
  PENDING_UNCERTAIN,
  ...CHECKOUT_EXISTING_CODES,
  'POLICY_TRANSITION_REQUIRED',
  PAYMENT_PROVIDER_REJECTED,
  PAYMENT_CREATE_UNKNOWN,
]);

/** What the screen shows is no longer on offer. */
const isOfferGone = (code: string | null) => code === 'PRODUCT_UNAVAILABLE' || code === 'PAYMENT_METHOD_UNAVAILABLE';
/** Only a submit can also be refused for its price snapshot. */
const isDraftRefused = (code: string | null) => isOfferGone(code) || code === 'PURCHASE_SNAPSHOT_INCOMPLETE';

/**
 * The order's label and description in one line, used both for a refused submit and for a resume
 * that can't go on.
 */
export function originalStatusText(order: PaymentOrder, memberVer: number | null): string {
  const { label, desc } = orderView(order, memberVer);
  return `原订单状态：${label}。${desc}`;
}

/** While an order may exist, no text may read as "it failed, try again". */
function shownText({ code, res, uncertain }: SubmitError): string | null {
  // Null passes through unchanged, so a revoked device gets no message even when the result is
  // uncertain.
  const text = errorText(code, res);
  if (!uncertain || text === null || createErrorKind(res.data)) return text;
  if (code === 'NETWORK_ERROR') return PROVIDER_UNKNOWN_TEXT;
  // This text already leads to the purchase records, as the one for ORDER_PENDING_RECOVERY does,
  // so nothing is added.
  if (text.includes('购买记录')) return text;
  // The general text and the draft texts would invite a new order, so a neutral lead replaces
  // them. Other texts keep their reason and get the warning after it.
  const lead = text === ORDER_FAILED_TEXT || isDraftRefused(code) ? '下单结果未确认。' : text;
  return `${lead}订单可能已建立，请到购买记录查看，勿重复下单。`;
}

/**
 * This code is also in ORDERS_LINK_CODES, but its route parameters come from the reply, so it must
 * be tested first. An empty object still offers the link; a missing key offers none.
 */
function ordersOffer({ code, res, uncertain }: SubmitError): Pick<CheckoutMessage, 'orders'> {
  if (code === 'OPEN_ORDER_LIMIT_REACHED') return { orders: openOrderLimitParams(res.data) };
  return uncertain || ORDERS_LINK_CODES.has(code) ? { orders: {} } : {};
}

function submitMessage(error: SubmitError, text: string): CheckoutMessage {
  const { res, original } = error;
  const offer = ordersOffer(error);
  if (!original || !showsOriginalNote(res.data)) return problem(text, offer);
  // An order that can't be resumed only has its status told. Otherwise its id goes into resume,
  // which resumeOriginalOrder reads back from the message.
  if (!orderView(original, null).canResume) return problem(`${text}\n${originalStatusText(original, null)}`, offer);
  return problem(`${text}\n原订单可继续付款。`, { ...offer, resume: original.orderId });
}

/**
 * The reload is not awaited, so the caller can set its message while loading runs. That works
 * because loadCheckout writes neither message, locked nor serverBlock.
 */
function heed(context: CheckoutContext, code: string | null, text: string | null, isOutdated: boolean): void {
  if (code === PAYMENT_DISABLED) context.store.set({ locked: true });
  if (isQuotaBlockCode(code)) context.store.set({ serverBlock: text });
  if (isOutdated || isStaleCode(code) || isQuotaBlockCode(code)) void loadCheckout(context);
}

/** Draws the consequences of a refused preview, and gives its message. */
export function takePreviewRefusal(context: CheckoutContext, reply: MemberApiResult): CheckoutMessage | null {
  const code = purchaseErrorCode(reply);
  const text = errorText(code, reply);
  heed(context, code, text, isOfferGone(code));
  return text === null ? null : problem(text, ORDERS_LINK_CODES.has(code) ? { orders: {} } : {});
}

/** Draws the consequences of a refused submit, and gives its message. */
export function takeSubmitRefusal(context: CheckoutContext, error: SubmitError): CheckoutMessage | null {
  const text = shownText(error);
  heed(context, error.code, text, isDraftRefused(error.code));
  return text === null ? null : submitMessage(error, text);
}
