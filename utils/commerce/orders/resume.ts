import { openCashier, orderView } from '@/utils/commerce/order-view';
import { queryOrder, saveTracked, type OrderAnswer, type PaymentOrder } from '@/utils/commerce/purchase';
import { logApp } from '@/utils/logger';
import { upsert, type OrdersContext } from './state';
import type { OrderWatch } from './watch';

/** Leads back to the payment page of a listed order, once the service has said that it can still be paid. */
export function createResume({ store, router, isMounted, isFocused }: OrdersContext, watch: OrderWatch) {
  // A second tap during either would open a second payment page.
  let isAsking = false;
  /** Until the member is back on this screen. */
  let isPageOpen = false;

  function release(): void {
    isPageOpen = false;
  }

  async function resumePayment({ orderId }: Pick<PaymentOrder, 'orderId'>): Promise<void> {
    if (isAsking || isPageOpen) return;
    isAsking = true;
    store.set({ cashierFailed: false });
    logApp('info', '[PURCHASE] orders.resume', { orderId });
    watch.turnTo(orderId);
    await saveTracked(orderId);
    const answer = await queryOrder(orderId, 'resume');
    isAsking = false;
    watch.noteAnswer(answer);
    // A member who has gone elsewhere is left there, and reads his orders anew when he comes back.
    if (!isFocused()) return;
    if (answer.ok && orderView(answer.order, answer.memberVer).canResume) return open(answer);

    store.set({ cashierFailed: !answer.ok });
    logApp('info', '[PURCHASE] orders.resume', { orderId, outcome: answer.ok ? 'stale' : 'error' });
    await watch.pollOrder('resume', answer);
  }

  async function open(answer: OrderAnswer): Promise<void> {
    const { order } = answer;
    isPageOpen = true;
    upsert(store, order);
    const opening = await openCashier(order);
    if (!isMounted()) return;
    if (opening === 'webview') {
      return router.push({ pathname: '/(app)/kelo-cashier', params: { orderId: String(order.orderId), from: 'orders' } });
    }
    if (opening === 'fail') {
      release();
      store.set({ cashierFailed: true });
    }
    // This screen stays in sight beside the page, or without one, and the order may be paid elsewhere.
    if (isFocused()) await watch.pollOrder('resume', answer);
  }

  return { resumePayment, release };
}
