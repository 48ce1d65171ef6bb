/*
 * Loads what the shop shows and guards the ways out of it. start marks the screen as mounted,
 * follows the payment switch and reads the free traffic; each focus loads products, subscription,
 * usage and profile together. Replies that come after the stop are dropped, so start has to run
 * before a load ends for its results to count. Both ways to another screen share one guard, which
 * focus renews.
 */
import { fetchProducts, readProducts, type SubscriptionProduct } from '@/utils/commerce/catalog';
import { paymentSwitch, subscribePaymentSwitch } from '@/utils/commerce/payment-switch';
import { asRecord, asText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getAccountProfile } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { fetchUsage } from '@/utils/plans/quota';
import { fetchRedeemRecords } from '@/utils/plans/redeem';
import { fetchMySubscription, readSubscription } from '@/utils/plans/subscription';
import { createStore, oneWayOut, type ScreenFlow, type ScreenGround } from '@/utils/screen';
import { shopStatus } from './sale';
import type { ShopState } from './state';

interface ShopFlow extends ScreenFlow<ShopState> {
  focus(): () => void;
  /** Does nothing while a load is under way. */
  load(): Promise<void>;
  select(product: SubscriptionProduct): void;
  openOrders(): void;
}

export function createShopFlow({ router }: ScreenGround): ShopFlow {
  const store = createStore<ShopState>({
    state: 'loading',
    items: [],
    isSwitchedOff: paymentSwitch() === 'off',
    subscription: null,
    usage: null,
    tierName: undefined,
    freeTrafficMb: 'loading',
  });
  const wayOut = oneWayOut(router);
  let isMounted = false;
  let isLoading = false;

  // Runs once per start and apart from load, so the shop does not wait for this figure.
  async function readFreeTraffic(): Promise<void> {
    const { ok, totalRemainingMb } = await fetchRedeemRecords();
    if (isMounted) store.set({ freeTrafficMb: ok ? totalRemainingMb : 'failed' });
  }

  async function load(): Promise<void> {
    if (isLoading) return;
    isLoading = true;
    store.set({ state: 'loading' });
    const [products, subscription, usage, profile] = await Promise.all([
      fetchProducts(),
      fetchMySubscription(),
      fetchUsage(),
      callWithMemberAuth(getAccountProfile),
    ]);
    // Reset before the mounted check, so that a load cut short by leaving does not block the one
    // after a return.
    isLoading = false;
    if (!isMounted) return;

    const items = readProducts(products);
    const status = shopStatus(products);
    // Only a shop that is ready can be empty. With no items, disabled or unconfigured keeps its
    // own name.
    const state = status === 'ready' && items.length === 0 ? 'empty' : status;
    // What a failed reply leaves differs by field. The items stay after an error but are replaced
    // in any other state, and the subscription stays if its reply failed. Usage and tier name fall
    // to null, since old figures must not pass for current ones.
    store.set({
      state,
      ...(state !== 'error' && { items }),
      ...(subscription.ok && { subscription: readSubscription(subscription) }),
      usage: usage.ok ? usage.data : null,
      tierName: profile.ok ? asText(asRecord(profile.data)?.['tierName']) : null,
    });
    const outcome = products.ok ? 'ok' : purchaseErrorCode(products);
    logApp(products.ok ? 'info' : 'warn', '[PURCHASE] store.view', { count: items.length, outcome, state });
  }

  return {
    store,
    start() {
      isMounted = true;
      const followSwitch = () => store.set({ isSwitchedOff: paymentSwitch() === 'off' });
      const unsubscribe = subscribePaymentSwitch(followSwitch);
      // Catches a switch that was thrown between the creation of the store and this start.
      followSwitch();
      void readFreeTraffic();
      return () => {
        isMounted = false;
        unsubscribe();
      };
    },
    focus() {
      void load();
      return wayOut.focus();
    },
    load,
    select: ({ productId }) => wayOut.push({ pathname: '/(app)/kelo-checkout', params: { productId } }),
    openOrders: () => wayOut.push('/(app)/kelo-orders'),
  };
}
