import type { SubscriptionProduct } from '@/utils/commerce/catalog';
import { PURCHASE_LOCALE, type OrderDraft } from '@/utils/commerce/purchase';
import { logApp } from '@/utils/logger';
import type { Destination, ScreenGround, Store } from '@/utils/screen';
import type { CheckoutState } from './state';

/** What the steps of one checkout share. */
export interface CheckoutContext extends ScreenGround {
  store: Store<CheckoutState>;
  productId: string | null;
  isMounted(): boolean;
  /** No other screen covers this one. */
  isInFront(): boolean;
}

/** Claims the screen for a preview or a submit, before its first wait. Null when none may start now. */
export function beginPurchase({ store }: CheckoutContext): { item: SubscriptionProduct; draft: OrderDraft } | null {
  const { item, method, submitting, locked } = store.get();
  if (!item || !method || submitting || locked) return null;
  store.set({ submitting: true, message: null });
  const { productId, planVersion, priceSnapshotId } = item;
  logApp('info', '[PURCHASE] checkout.submit', { product: productId, method });
  return { item, draft: { productId, planVersion, priceSnapshotId, paymentMethod: method, locale: PURCHASE_LOCALE } };
}

/** Hands an order over to another screen. A member who has gone elsewhere meanwhile is left there. */
export function leaveFor({ store, router, isInFront }: CheckoutContext, destination: Destination): void {
  if (!isInFront()) return;
  store.set({ locked: true });
  router.replace(destination);
}
