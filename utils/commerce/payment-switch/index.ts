export { APP_PAYMENT_ENABLED } from '@/settings/payment';
export { PAYMENT_CONFIG_CACHE_KEY } from './cache';
export {
  noteProductsOk,
  noteServerReject,
  PAYMENT_CONFIG_SYNC_INTERVAL_MS,
  PAYMENT_DISABLED,
  paymentSwitch,
  refreshPaymentConfig,
  resetPaymentConfig,
  subscribePaymentSwitch,
} from './switch';
