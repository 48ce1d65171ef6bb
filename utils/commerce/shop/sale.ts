import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { PAYMENT_DISABLED, paymentSwitch } from '@/utils/commerce/payment-switch';
import type { MemberApiResult } from '@/utils/member-api';
import { hasAmount } from '@/utils/commerce/price';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';

export type ShopStatus = 'ready' | 'disabled' | 'unconfigured' | 'error';

/** Whether anything can be bought, by the reply to `fetchProducts`. */
export function shopStatus(products: MemberApiResult): ShopStatus {
  const code = purchaseErrorCode(products);
  if (paymentSwitch() === 'off' || code === PAYMENT_DISABLED) return 'disabled';
  if (products.ok) return 'ready';
  return code === 'PAYMENT_CONFIG_UNAVAILABLE' ? 'unconfigured' : 'error';
}

/** Nothing is sold without a price: neither the one in the list nor the one that is charged may be missing. */
export function isOnSale({ salability, availablePaymentMethods, displayPrice, paymentAmount }: SubscriptionProduct): boolean {
  const isPriced = hasAmount(displayPrice) && hasAmount(paymentAmount);
  return salability === 'AVAILABLE' && availablePaymentMethods.length > 0 && isPriced;
}
