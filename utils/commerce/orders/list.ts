/*
 * Loads the member's orders into the store, along with the subscription version and the product
 * names that their wording needs. `loadOrders` replaces the list with the first page, and
 * `loadMoreOrders` appends the page behind the stored cursor. A call made while another of its
 * kind is under way returns at once.
 */
import { fetchProducts, productNames, readProducts } from '@/utils/commerce/catalog';
import { fetchOrders, readOrderPage } from '@/utils/commerce/order-view';
import { logApp } from '@/utils/logger';
import type { MemberApiResult } from '@/utils/member-api';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { fetchMySubscription, readSubscription } from '@/utils/plans/subscription';
import type { OrdersContext } from './state';

/** Reads the orders page by page. What fails leaves what is shown. */
export function createOrderList({ store, isMounted }: OrdersContext) {
  let isLoading = false;
  let hasAskedForProducts = false;

  // A failed reply keeps the version known so far, while a good one without a version sets null.
  const noteSubscription = (reply: MemberApiResult) =>
    reply.ok && store.set({ memberVer: readSubscription(reply)?.subscriptionVersion ?? null });

  async function loadOrders(): Promise<void> {
    if (isLoading) return;
    isLoading = true;
    if (store.get().state === 'error') store.set({ state: 'loading' });
    const requests = [fetchOrders(), fetchMySubscription(), hasAskedForProducts ? null : fetchProducts()] as const;
    // Set as the request goes out, so later loads pass null and the names in the store stay.
    hasAskedForProducts = true;
    const [list, subscription, products] = await Promise.all(requests);
    isLoading = false;
    if (!isMounted()) return;

    const page = readOrderPage(list);
    // A failed reload stays "ready" with its old orders; "error" is left for a list that was never
    // read.
    store.set({
      state: page || store.get().state === 'ready' ? 'ready' : 'error',
      ...(page && { orders: page.items, nextCursor: page.nextCursor }),
      ...(products && { names: productNames(readProducts(products)) }),
    });
    noteSubscription(subscription);
    logApp(page ? 'info' : 'warn', '[PURCHASE] orders.view', {
      count: page?.items.length ?? 0,
      outcome: page ? 'ok' : (purchaseErrorCode(list) ?? 'BAD_SHAPE'),
    });
    // Without it, what he has bought reads as still to be checked.
    if (!subscription.ok) noteSubscription(await fetchMySubscription());
  }

  async function loadMoreOrders(): Promise<void> {
    const { nextCursor: cursor, loadingMore } = store.get();
    if (cursor === null || loadingMore) return;
    store.set({ loadingMore: true });
    const page = readOrderPage(await fetchOrders(cursor));
    if (!isMounted()) return;
    store.set({ loadingMore: false });

    const { orders, nextCursor } = store.get();
    // After a reload in between, this page would leave a gap behind the first one.
    if (!page || nextCursor !== cursor) return;
    // Doubles are dropped by id: with 3 and 2 shown, a page of 2 and 1 adds 1. The cursor moves on
    // even when nothing is added.
    const listed = new Set(orders.map(({ orderId }) => orderId));
    const added = page.items.filter(({ orderId }) => !listed.has(orderId));
    store.set({ orders: [...orders, ...added], nextCursor: page.nextCursor });
  }

  return { loadOrders, loadMoreOrders };
}
