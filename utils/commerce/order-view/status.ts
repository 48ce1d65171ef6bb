import { productName, type ProductNames } from '@/utils/commerce/catalog';
import {
  canContinuePayment,
  isExpiredByTime,
  isPurchaseSuccess,
  isQuotaReset,
  isQuotaResetSuccess,
  isResetStopped,
  type PaymentOrder,
} from '@/utils/commerce/purchase';

export interface OrderStatusView {
  readonly label: string;
  readonly tone: 'info' | 'success' | 'warning' | 'danger';
  readonly desc: string;
  readonly canResume: boolean;
  readonly isSuccess: boolean;
}

function view(label: string, tone: OrderStatusView['tone'], desc = ''): OrderStatusView {
  return { label, tone, desc, canResume: false, isSuccess: tone === 'success' };
}

const PAYABLE = { ...view('等待付款', 'info', '请尽快完成付款，超时未付款的订单将自动关闭。'), canResume: true };
const VERIFYING = view('付款确认中', 'info', '正在核对原订单，请勿重复付款。');
const EXPIRED = view('已过期', 'danger', '已超过付款期限，不可继续支付。若已付款，请联系客服核查原订单。');
const FAILED = view('付款失败', 'danger', '本订单未确认付款；若已扣款，请联系客服核查。');
const UNSETTLED = view('待确认', 'warning', '原订单结果仍待确认，请勿重复付款。');
const RESET_DONE = view('流量重置完成', 'success');

function paidResetView(order: PaymentOrder): OrderStatusView {
  if (isQuotaResetSuccess(order)) return RESET_DONE;
  if (isResetStopped(order)) return view('已付款／重置未完成', 'danger', '付款已确认，但未能重置流量，请联系客服并提供订单号');
  return view('已付款／重置处理中', 'warning', '付款已确认，流量重置处理中');
}

function paidPlanView(order: PaymentOrder, memberVer: number | null): OrderStatusView {
  switch (order.entitlementStatus) {
    case 'NOT_APPLIED':
    case 'PENDING':
      return view('已付款／等待开通', 'warning', '付款已确认，正在等待开通。无需再次付款。');
    case 'FAILED':
      return view('已付款／权益处理中', 'warning', '付款已确认，权益处理中。无需再次付款。');
    case 'APPLIED':
      if (isPurchaseSuccess(order, memberVer)) return view('已开通', 'success');
      if (order.dataStatus === 'PARTIAL') return view('结果确认中', 'warning', '付款已确认，结果确认中');
      return { ...UNSETTLED, label: '开通待核对' };
    default:
      return UNSETTLED;
  }
}

/** How an order stands, in the member's words. A plan reads as his only when `memberVer` shows it. */
export function orderView(order: PaymentOrder, memberVer: number | null): OrderStatusView {
  switch (order.paymentStatus) {
    case 'OPEN_UNPAID':
      if (isExpiredByTime(order)) return EXPIRED;
      return canContinuePayment(order) ? PAYABLE : VERIFYING;
    case 'CREATE_UNKNOWN':
      return canContinuePayment(order) ? PAYABLE : VERIFYING;
    case 'VERIFYING':
      return VERIFYING;
    case 'PAID':
      return isQuotaReset(order) ? paidResetView(order) : paidPlanView(order, memberVer);
    case 'PAYMENT_FAILED':
      return FAILED;
    case 'EXPIRED':
      return EXPIRED;
    default:
      return UNSETTLED;
  }
}

type Bought = Pick<PaymentOrder, 'productId'> & Partial<Pick<PaymentOrder, 'planVersion' | 'effectKind'>>;

/** The toast for a purchase that has become the member's. */
export function purchaseSuccessText(bought: Bought, names: ProductNames = new Map()): string {
  if (isQuotaReset(bought)) return RESET_DONE.label;
  return `购买成功，${productName(names, bought.productId, bought.planVersion)}已开通`;
}
