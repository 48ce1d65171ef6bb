/*
 * Fills the checkout store with the product, the chosen payment method, the subscription, the
 * account name and, for a quota reset, the usage. The requests run side by side, and their replies
 * are written in one step, so the screen does not show half of them. It runs at the start, on
 * request, and again after refusals that make the shown terms doubtful.
 */
import { fetchProducts, readProducts, type SubscriptionProduct } from '@/utils/commerce/catalog';
import { isQuotaReset } from '@/utils/commerce/purchase';
import { shopStatus } from '@/utils/commerce/shop';
import { asRecord, asText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getAccountProfile } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { fetchUsage } from '@/utils/plans/quota';
import { fetchMySubscription, readSubscription } from '@/utils/plans/subscription';
import type { CheckoutContext } from './context';

/**
 * Keeps the current method if it is still offered, then prefers ALIPAYH5, then takes the first one
 * offered. Null when there is none.
 */
function defaultMethod(item: SubscriptionProduct | null, current: string | null): string | null {
  const offered = item?.availablePaymentMethods ?? [];
  return [current, 'ALIPAYH5'].find((method) => method !== null && offered.includes(method)) ?? offered[0] ?? null;
}

/** Reads the product and what is shown beside it. A message, a lock and a block all outlast it. */
export async function loadCheckout({ store, productId, isMounted }: CheckoutContext): Promise<void> {
  store.set({ state: 'loading' });
  const [products, subscription, profile, earlyUsage] = await Promise.all([
    fetchProducts(),
    fetchMySubscription(),
    callWithMemberAuth(getAccountProfile),
    productId === 'TRAFFIC_RESET' ? fetchUsage() : null,
  ]);
  // Checked after each wait, so that a reply arriving after the screen is gone writes nothing.
  if (!isMounted()) return;
  const item = readProducts(products).find((product) => product.productId === productId) ?? null;
  // A reset product under another id is recognised only once the list is read, so its usage is
  // fetched late.
  const usage = earlyUsage ?? (item && isQuotaReset(item) ? await fetchUsage() : null);
  if (!isMounted()) return;

  // Read after the waits, not before, so that a method chosen during loading is kept. The old
  // account name stands in when the profile fails.
  const { method, account } = store.get();
  const username = profile.ok ? asText(asRecord(profile.data)?.['username']) : null;
  store.set({
    state: shopStatus(products),
    item,
    method: defaultMethod(item, method),
    subscription: readSubscription(subscription),
    account: username ?? account,
    usage: usage?.ok ? usage.data : null,
  });
  if (!item) return;
  const outcome = item.paymentAmount === item.displayPrice ? 'same' : 'diff';
  logApp('info', '[PURCHASE] checkout.view', { product: item.productId, outcome });
}
