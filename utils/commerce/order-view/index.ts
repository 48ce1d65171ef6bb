export { nativeWebViewState } from '@/platform/web-view-probe';
export { CASHIER_FAILED_TEXT, hasNativeWebView, openCashier, urlOrigin } from './open-cashier';
export {
  OPEN_ORDER_LIMIT_TEXT,
  openOrderLimitParams,
  openOrderLimitText,
  openOrderLimitTextFromParams,
} from './open-order-limit';
export { fetchOrders, readOrderPage } from './order-list';
export {
  nextPollDelay,
  ORDER_POLL_INITIAL_MS,
  ORDER_POLL_MAX_INTERVAL_MS,
  ORDER_POLL_MAX_RETRY_AFTER_SEC,
  ORDER_POLL_WINDOW_MS,
  ORDER_SLOW_NOTICE_MS,
  pollDelayMs,
  retryableQueryError,
  retryPollDelay,
} from './poll';
export {
  earlierPurchaseText,
  orderView,
  purchaseSuccessText,
  startSuccessText,
  type OrderStatusView,
} from './status';
