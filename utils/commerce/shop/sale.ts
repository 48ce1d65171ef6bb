import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { PAYMENT_DISABLED, paymentSwitch } from '@/utils/commerce/payment-switch';
import type { MemberApiResult } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';

export type ShopStatus = 'ready' | 'disabled' | 'unconfigured' | 'error';

/** Whether anything can be bought, by the reply to `fetchProducts`. */
export function shopStatus(products: MemberApiResult): ShopStatus {
  const code = purchaseErrorCode(products);
  if (paymentSwitch() === 'off' || code === PAYMENT_DISABLED) return 'disabled';
  if (products.ok) return 'ready';
  return code === 'PAYMENT_CONFIG_UNAVAILABLE' ? 'unconfigured' : 'error';
}

export function isOnSale({ salability, availablePaymentMethods }: SubscriptionProduct): boolean {
  return salability === 'AVAILABLE' && availablePaymentMethods.length > 0;
}
