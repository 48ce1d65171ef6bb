import { purchaseSuccessText } from '@/utils/commerce/order-view';
import type { OrderAnswer } from '@/utils/commerce/purchase';
import { showToast } from '@/utils/notices/toast';
import type { OrdersContext } from './state';

/**
 * The query that finds a success forgets the order's records, so no later screen would tell of it, and a
 * member who is not told buys again. It is kept here until the screen shows it or closes, and told once.
 */
export function createSuccessNotice({ store, isMounted }: OrdersContext) {
  const untold = new Map<number, OrderAnswer>();
  const told = new Set<number>();

  function tell(): void {
    for (const [orderId, answer] of untold) {
      if (!told.has(orderId)) showToast(purchaseSuccessText(answer, store.get().names), 'success');
      told.add(orderId);
    }
    untold.clear();
  }

  return {
    tell,

    keep(answer: OrderAnswer): void {
      untold.set(answer.order.orderId, answer);
      if (!isMounted()) tell();
    },
  };
}
