import { productNames } from '@/utils/commerce/catalog';
import { CASHIER_FAILED_TEXT, earlierPurchaseText, openCashier, orderView } from '@/utils/commerce/order-view';
import { PROVIDER_UNKNOWN_TEXT } from '@/utils/commerce/provider-errors';
import {
  hasEndedUnpaid,
  isPaidAndApplied,
  queryOrder,
  saveTracked,
  submitCheckout,
  submitOrder,
  type CheckoutPreview,
  type PaymentOrder,
  type PurchaseSubmitResult,
} from '@/utils/commerce/purchase';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import { beginPurchase, leaveFor, type CheckoutContext } from './context';
import { ORDER_EXISTS_TEXT } from './error-text';
import { originalStatusText, takeSubmitRefusal } from './refusal';
import { problem, type CheckoutMessage } from './state';

const ORDERS_ROUTE = '/(app)/kelo-orders';

/** How a step ended: the message for the member, and the rest for the log. */
interface Ending {
  outcome: string;
  message: CheckoutMessage | null;
  errCode?: string | null;
  orderId?: number;
  cause?: string;
}

type OrderResult = Extract<PurchaseSubmitResult, { kind: 'ok' }>;

const levelOf = (outcome: string) => (outcome === 'cashier' ? 'info' : 'warn');
const seeOrders = (text: string) => problem(text, { orders: {} });

async function goToPayment(context: CheckoutContext, order: PaymentOrder, onFailure: CheckoutMessage): Promise<Ending> {
  // The order waits in his orders, and the next tap on the plan finds it.
  if (!context.isInFront()) return { outcome: 'left', message: null };
  const opening = await openCashier(order);
  if (opening === 'fail') return { outcome: 'cashier_fail', message: onFailure };
  const cashier = { pathname: '/(app)/kelo-cashier', params: { orderId: String(order.orderId), from: 'checkout' } };
  leaveFor(context, opening === 'webview' ? cashier : ORDERS_ROUTE);
  return { outcome: 'cashier', message: null };
}

/**
 * The tap found an order that has brought the member all he paid for. It may be the one whose answer he missed, so it
 * does not buy another; he is told which purchase it is, and that this tap made none.
 */
async function tellEarlierPurchase(context: CheckoutContext, orderId: number): Promise<boolean> {
  const answer = await queryOrder(orderId, 'resume');
  if (!answer.ok || !answer.success) return false;
  const { item } = context.store.get();
  showToast(`${earlierPurchaseText(answer.order, productNames(item ? [item] : []))}，本次未重复下单`, 'info');
  if (context.isInFront()) context.router.dismissTo('/(app)/dashboard');
  return true;
}

async function followOrder(context: CheckoutContext, { order, isEarlier }: OrderResult): Promise<Ending> {
  if (orderView(order, null).canResume) return goToPayment(context, order, problem(CASHIER_FAILED_TEXT));
  if (hasEndedUnpaid(order)) {
    return { outcome: 'ended', message: problem(`${originalStatusText(order, null)}\n如需购买，请再次点击下单。`) };
  }
  if (isEarlier && isPaidAndApplied(order) && (await tellEarlierPurchase(context, order.orderId))) {
    return { outcome: 'earlier', message: null };
  }
  leaveFor(context, ORDERS_ROUTE);
  return { outcome: 'unsettled', message: null };
}

async function followResult(context: CheckoutContext, result: PurchaseSubmitResult): Promise<Ending> {
  switch (result.kind) {
    case 'ok':
      return { ...(await followOrder(context, result)), orderId: result.order.orderId };
    case 'existing':
      return { outcome: 'existing', message: seeOrders(ORDER_EXISTS_TEXT), errCode: result.code, orderId: result.orderId };
    case 'unknown': {
      const text = result.cause === 'server' ? '服务器繁忙，订单可能已建立，请到购买记录查看。' : PROVIDER_UNKNOWN_TEXT;
      return { outcome: 'unknown', message: seeOrders(text), cause: result.cause };
    }
    case 'error': {
      const message = takeSubmitRefusal(context, result);
      const outcome = result.uncertain ? 'uncertain' : 'error';
      return { outcome, message, errCode: result.code, orderId: result.original?.orderId };
    }
  }
}

/** Orders what the member has confirmed, or, without a preview, the plan as it is listed. */
export async function submitPurchase(context: CheckoutContext, preview?: CheckoutPreview): Promise<void> {
  const purchase = beginPurchase(context);
  if (!purchase) return;
  const result = await (preview ? submitCheckout(preview) : submitOrder(purchase.draft));
  const { outcome, message, errCode = null, orderId = null, cause = null } = await followResult(context, result);
  logApp(levelOf(outcome), '[PURCHASE] checkout.result', { errCode, outcome, orderId, cause });
  context.store.set({ submitting: false, message, preview: null });
}

async function reopen(context: CheckoutContext, orderId: number): Promise<Ending> {
  await saveTracked(orderId);
  const answer = await queryOrder(orderId, 'resume');
  if (!answer.ok) return { outcome: 'error', message: seeOrders('原订单状态暂时无法确认，请到购买记录查看。') };
  const { order, memberVer } = answer;
  if (!orderView(order, memberVer).canResume) {
    return { outcome: 'stale', message: seeOrders(originalStatusText(order, memberVer)) };
  }
  return goToPayment(context, order, problem(CASHIER_FAILED_TEXT, { orders: {}, resume: orderId }));
}

/** Goes on paying the order that an error of the payment provider left behind, if it is still open. */
export async function resumeOriginalOrder(context: CheckoutContext): Promise<void> {
  const { store } = context;
  const { message: offer, submitting, locked } = store.get();
  const orderId = offer?.resume;
  if (orderId === undefined || submitting || locked) return;
  store.set({ submitting: true });
  const { outcome, message } = await reopen(context, orderId);
  logApp(levelOf(outcome), '[PURCHASE] checkout.resume', { orderId, outcome });
  store.set({ submitting: false, message: message ?? offer });
}
