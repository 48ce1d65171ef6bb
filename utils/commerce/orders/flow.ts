/*
 * Joins the order list, the watch that polls a followed order and the resuming of a payment over
 * one store. `start` spans the life of the screen and `focus` each time it is shown, and both
 * answer with the function that ends them. Coming into view or to the foreground reloads the list
 * and polls at once; going away interrupts the watch.
 */
import { onAppStateChange } from '@/platform/app-state';
import { copyText } from '@/platform/clipboard';
import type { PaymentOrder } from '@/utils/commerce/purchase';
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import { createStore, oneWayOut, type ScreenFlow, type ScreenGround } from '@/utils/screen';
import { createOrderList } from './list';
import { createResume } from './resume';
import { INITIAL_STATE, type OrdersState } from './state';
import { createOrderWatch } from './watch';

export interface OrdersFlow extends ScreenFlow<OrdersState> {
  focus(): Stop;
  loadOrders(): Promise<void>;
  loadMoreOrders(): Promise<void>;
  resumePayment(order: Pick<PaymentOrder, 'orderId'>): Promise<void>;
  manualQuery(): Promise<void>;
  copyOrderNo(orderNo: string): Promise<void>;
  openHistory(): void;
  openStore(): void;
}

async function copyOrderNo(orderNo: string): Promise<void> {
  // A rejected copy counts as not copied, so the member hears of it in either case.
  const isCopied = await copyText(orderNo).catch(() => false);
  if (isCopied) showToast('单号已复制', 'success');
  else showToast('复制失败，请手动记下单号', 'error');
  logApp('info', '[PURCHASE] orders.copy', { outcome: isCopied ? 'ok' : 'error' });
}

export function createOrdersFlow(ground: ScreenGround): OrdersFlow {
  const store = createStore(INITIAL_STATE);
  const wayOut = oneWayOut(ground.router);
  let isMounted = false;
  let isFocused = false;

  // The flags are passed as functions, because the parts must see their present value after an
  // await.
  const context = { ...ground, store, isMounted: () => isMounted, isFocused: () => isFocused };
  const list = createOrderList(context);
  const watch = createOrderWatch(context);
  const { resumePayment, release } = createResume(context, watch);

  /** The member is looking again, and may have paid meanwhile. */
  function catchUp(trigger: 'resume' | 'foreground'): void {
    release();
    watch.resetPollWindow();
    void list.loadOrders();
    void watch.pollOrder(trigger);
  }

  function blur(): void {
    isFocused = false;
    watch.interrupt();
  }

  return {
    ...list,
    store,
    resumePayment,
    copyOrderNo,
    openHistory: () => wayOut.push('/(app)/kelo-history'),
    openStore: () => ground.router.dismissTo('/(app)/kelo-store'),

    start() {
      isMounted = true;
      // `isMounted` falls first, so that late replies find the screen closed. A success not told
      // yet is told last, after `blur` has marked the screen as out of view.
      return () => {
        isMounted = false;
        blur();
        watch.tellSuccess();
      };
    },

    focus() {
      isFocused = true;
      watch.interrupt();
      catchUp('resume');
      // States other than these two change nothing.
      const stopListening = onAppStateChange((state) => {
        if (state === 'background') watch.interrupt();
        if (state === 'active') catchUp('foreground');
      });
      return stopAll(stopListening, blur, wayOut.focus());
    },

    manualQuery() {
      watch.resetPollWindow();
      return watch.pollOrder('manual');
    },
  };
}
