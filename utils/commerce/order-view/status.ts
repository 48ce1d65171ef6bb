import { currentAppState } from '@/platform/app-state';
import { genericProductName, productName, type ProductNames } from '@/utils/commerce/catalog';
import {
  canContinuePayment,
  isExpiredByTime,
  isPurchaseSuccess,
  isQuotaReset,
  isQuotaResetSuccess,
  isResetStopped,
  type OrderAnswer,
  type PaymentOrder,
} from '@/utils/commerce/purchase';
import { systemClock } from '@/utils/common/clock';
import { formatRedeemedAt } from '@/utils/plans/redeem';

const OLD_NEWS_MS = 3_600_000;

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

type Success = Pick<OrderAnswer, 'order' | 'fetchedAtMs'>;

const appliedAt = (order: PaymentOrder) => (isQuotaReset(order) ? order.quotaAppliedAt : order.appliedAt) ?? null;

/** Without its time, the member would take it for a purchase of today. */
function isOldNews(order: PaymentOrder, sinceReplyMs = 0): boolean {
  const ageInReplyMs = Date.parse(order.serverTime ?? '') - Date.parse(appliedAt(order) ?? '') || 0;
  // When the phone's clock was set back, nobody knows how long ago the reply came, and in the background nobody knows
  // when he will read this. To name the time is never wrong.
  return sinceReplyMs < 0 || currentAppState() === 'background' || ageInReplyMs + sinceReplyMs > OLD_NEWS_MS;
}

/** Names a purchase by its time: "月付套餐已于 2026/03/07 09:05 开通". */
export function earlierPurchaseText(order: PaymentOrder, names: ProductNames = new Map()): string {
  const time = formatRedeemedAt(appliedAt(order));
  const already = time ? `已于 ${time} ` : '已';
  if (isQuotaReset(order)) return `流量${already}重置`;
  return `${productName(names, order.productId, order.planVersion)}${already}开通`;
}

const boughtText = (name: string) => `购买成功，${name}已开通`;

/** The toast for a purchase that has become the member's. He may have been away since the answer came. */
export function purchaseSuccessText({ order, fetchedAtMs }: Success, names: ProductNames): string {
  if (isOldNews(order, systemClock.now() - fetchedAtMs)) return earlierPurchaseText(order, names);
  return isQuotaReset(order) ? RESET_DONE.label : boughtText(productName(names, order.productId, order.planVersion));
}

/** The same at the app's start, which has read no names yet and tells of a reset as of a plan. */
export function startSuccessText(order: PaymentOrder): string {
  return isOldNews(order) ? earlierPurchaseText(order) : boughtText(genericProductName(order.productId));
}
