import { currentAppState } from '@/platform/app-state';
import { orderView } from '@/utils/commerce/order-view';
import { APP_PAYMENT_ENABLED } from '@/utils/commerce/payment-switch';
import { createPollWindow } from '@/utils/commerce/poll-window';
import { queryOrder, type OrderAnswer, type OrderQueryResult, type PaymentOrder } from '@/utils/commerce/purchase';
import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { Store } from '@/utils/screen';
import type { CashierState, CheckTrigger } from './state';

/** What the screen does with an answer. */
interface CheckOutcomes {
  /** The screen is gone or on its way out. */
  isOver(): boolean;
  paid(answer: OrderAnswer): void;
  leave(trigger: CheckTrigger): void;
  /** What a check found while the page was waited for; null when the order could not be read. */
  opened(cashierUrl: string | null): void;
}

/** Each of these may mean that the member has just paid. */
const STARTS_A_WINDOW: readonly CheckTrigger[] = ['foreground', 'blocked', 'page_failed', 'manual'];

function isPayable(order: PaymentOrder, memberVer: number | null): boolean {
  return APP_PAYMENT_ENABLED && orderView(order, memberVer).canResume;
}

/** Asks how the order stands, one query at a time, and goes on asking for a while. */
export function createOrderCheck(orderId: number, store: Store<CashierState>, clock: Clock, screen: CheckOutcomes) {
  const polls = createPollWindow(clock);
  let isQuerying = false;
  let backgroundGeneration = 0;
  /** A success never goes stale, and its query has dropped the records: a later one that fails must not hide it. */
  let success: OrderQueryResult | null = null;

  async function checkOrder(trigger: CheckTrigger): Promise<void> {
    if (!Number.isFinite(orderId) || screen.isOver()) return;
    if (STARTS_A_WINDOW.includes(trigger)) {
      polls.restart();
      store.set({ pollPaused: false });
    }
    // Whichever query ends next carries the close out.
    if (trigger === 'close') store.set({ closing: true });
    if (isQuerying) return;

    isQuerying = true;
    polls.cancel();
    const generation = backgroundGeneration;
    const answer = await queryOrder(orderId, trigger);
    isQuerying = false;
    if (screen.isOver()) return;
    if (answer.ok && answer.success) success = answer;

    if (generation === backgroundGeneration) return follow(success ?? answer, trigger);
    // The member may have paid in another app since this was asked.
    if (currentAppState() === 'active') await checkOrder('resume');
  }

  function follow(answer: OrderQueryResult, trigger: CheckTrigger): void {
    if (answer.ok && answer.success) return screen.paid(answer);
    if (store.get().closing) return screen.leave('close');
    if (answer.ok && !isPayable(answer.order, answer.memberVer)) return screen.leave(trigger);
    if (store.get().status === 'loading') return screen.opened(answer.ok ? answer.order.cashierUrl : null);

    const outcome = polls.schedule(answer, () => void checkOrder('poll'));
    if (!outcome) return;
    store.set({ pollPaused: true });
    logApp('info', '[PURCHASE] cashier.poll.stop', { orderId, outcome, errCode: answer.ok ? null : answer.code });
  }

  return {
    checkOrder,
    stopPolling: polls.cancel,

    followAppState(state: string): void {
      if (!['ready', 'error'].includes(store.get().status)) return;
      if (state === 'active') void checkOrder('foreground');
      if (state !== 'background') return;
      backgroundGeneration++;
      polls.cancel();
    },
  };
}
