/*
 * Turns the state of the orders screen into what it draws: a card for each order and the warnings
 * about unsettled payments. The functions only read that state, and a card reaches the flow solely
 * through the two callbacks it carries. The time comes in as an argument, so a slow order changes
 * its warning only when the caller works the notices out again.
 */
import { payMethodLabel, productName } from '@/utils/commerce/catalog';
import { CASHIER_FAILED_TEXT, ORDER_SLOW_NOTICE_MS, orderView, type OrderStatusView } from '@/utils/commerce/order-view';
import { APP_PAYMENT_ENABLED } from '@/utils/commerce/payment-switch';
import { formatAmount } from '@/utils/commerce/price';
import { isQuotaReset } from '@/utils/commerce/purchase';
import { formatRedeemedAt } from '@/utils/plans/redeem';
import type { OrdersFlow } from './flow';
import type { OrdersState } from './state';

export interface OrderCard extends Pick<OrderStatusView, 'label' | 'tone' | 'desc'> {
  orderId: number;
  name: string;
  amountText: string;
  /** The order number and the way of paying. */
  meta: string;
  createdAt: string;
  showSupport: boolean;
  /**
   * Absent when the order has no merchant number to copy.
   */
  onCopyOrderNo?: () => void;
  /**
   * Absent unless the order can still be paid and payment in the app is switched on.
   */
  onResume?: () => Promise<void>;
}

type CardActions = Pick<OrdersFlow, 'copyOrderNo' | 'resumePayment'>;

export function orderCards({ orders, names, memberVer }: OrdersState, actions: CardActions): OrderCard[] {
  return orders.map((order) => {
    const { label, tone, desc, canResume, isSuccess } = orderView(order, memberVer);
    const { orderId, merchantOrderId } = order;
    return {
      orderId,
      name: productName(names, order.productId, order.planVersion),
      label,
      tone,
      desc: isSuccess && isQuotaReset(order) ? '恢复额度，不清除用量记录。' : desc,
      amountText: formatAmount(order.amount, order.currency, '¥'),
      meta: [merchantOrderId, payMethodLabel(order.paymentMethod)].filter(Boolean).join(' · '),
      createdAt: formatRedeemedAt(order.createdAt) || '—',
      showSupport: !canResume && !isSuccess,
      ...(merchantOrderId !== '' && { onCopyOrderNo: () => void actions.copyOrderNo(merchantOrderId) }),
      ...(canResume && APP_PAYMENT_ENABLED && { onResume: () => actions.resumePayment(order) }),
    };
  });
}

/**
 * Gives at most one warning; a watched order takes precedence over a recovery that gave up.
 */
function doubtNotice({ watched, recoveryUnsure }: OrdersState, now: number): string | null {
  if (!watched) return recoveryUnsure ? '原订单结果待确认，请稍后手动查询，勿重复下单。' : null;
  const { paymentStatus } = watched.order;
  if (paymentStatus === 'OPEN_UNPAID') return null;
  // The wait runs from when the watch began to follow the order, not from the payment, and one of
  // exactly ORDER_SLOW_NOTICE_MS is not slow yet.
  const isSlow = paymentStatus === 'PAID' && now - watched.since > ORDER_SLOW_NOTICE_MS;
  return isSlow ? '已付款，等待开通。无需再次付款，如长时间未开通请联系客服。' : '原订单结果尚未完成，请勿重复付款。';
}

/** What keeps a member from paying twice, and why his last tap opened nothing. */
export function orderNotices(state: OrdersState, now: number): string[] {
  const notices = [doubtNotice(state, now), state.cashierFailed ? CASHIER_FAILED_TEXT : null];
  return notices.filter((text) => text !== null);
}
