import type { CashierFlow } from '@/utils/commerce/cashier';
import type { CheckoutFlow } from '@/utils/commerce/checkout';
import type { OrdersFlow } from '@/utils/commerce/orders';
import type { Phone, Seen } from './phone';
import { CASHIER, CHECKOUT, DASHBOARD, ORDERS, type Screen } from './router';
import type { Purchase } from './scene';

export const GLANCE_MS = 1_000;
const METHOD = 'WECHAT';
const PATIENCE = { hasty: 4, careful: 25 };

interface Habits extends Pick<Purchase, 'productId' | 'isHasty'> {
  phone: Phone;
  note(text: string): void;
  reads(text: string): void;
  /** Whether an order in his list is one that he has not seen done before. */
  isNew(orderId: number): boolean;
  /** The cashier shows him this page. */
  onPage(url: string): void;
}

/** Wants one product by one method, and tries again whenever the app lets him. He goes only by what it shows. */
export function createMember({ phone, productId, isHasty, note, reads, isNew, onPage }: Habits) {
  const patience = isHasty ? PATIENCE.hasty : PATIENCE.careful;
  /** His stay on the screen in front. */
  let stay = { screen: undefined as Screen | undefined, glances: 0, tries: 0 };
  let rounds = 0;
  let lastTap = (): unknown => undefined;
  let doneOrderId: number | undefined;

  function tap(name: string, work: () => unknown): void {
    const { screen } = stay;
    note(`taps ${name}`);
    lastTap = () => phone.seen()?.router.front() === screen && work();
    work();
  }

  const goHome = ({ router }: Seen) => router.dismissTo(DASHBOARD);

  /** Each round that has led nowhere makes him rest longer, and every third takes him to his orders. */
  function onDashboard({ router }: Seen): void {
    if (stay.glances <= Math.min(rounds * rounds, 120)) return;
    rounds += 1;
    if (rounds % 3 === 0) tap('the orders', () => router.push(ORDERS));
    else tap('the product', () => router.push({ pathname: CHECKOUT, params: { productId } }));
  }

  function onCheckout(flow: CheckoutFlow, seen: Seen): void {
    const view = seen.app.checkoutView(flow.store.get());
    const { state, item, submitting, locked, confirm, message, blockedReason, method } = view;
    if (state === 'loading' || submitting) return;
    // He left this page open when he last wanted something else.
    if (item && item.productId !== productId) return goHome(seen);
    if (confirm) return tap('pay', flow.confirmPay);
    if (message) reads(message.text);
    stay.tries += 1;
    if (state !== 'ready') return tap('retry', flow.loadCheckout);
    if (message?.orders && (!isHasty || stay.tries > 3)) return tap('the orders', flow.openOrders);
    if (locked || blockedReason || stay.tries > 3) return goHome(seen);
    if (method !== METHOD) flow.selectMethod(METHOD);
    tap('buy', flow.submit);
  }

  function onCashier(flow: CashierFlow): void {
    const { status, pageUrl, closing } = flow.store.get();
    if (status === 'error') return tap('retry', flow.retry);
    if (!pageUrl || closing) return;
    stay.tries += 1;
    if (stay.tries === 1) onPage(pageUrl);
    if (stay.tries === 2) tap('the link to his wallet', () => flow.allowNavigation('walletpay://pay', true));
    if (stay.tries > patience) tap('back', flow.close);
  }

  function onOrders(flow: OrdersFlow, seen: Seen): void {
    const state = flow.store.get();
    const cards = seen.app.orderCards(state, flow);
    const resume = cards.find((card) => card.onResume)?.onResume;
    if (state.recoveryUnsure) seen.app.orderNotices(state, 0).forEach(reads);
    doneOrderId = cards.find(({ tone, orderId }) => tone === 'success' && isNew(orderId))?.orderId;
    if (doneOrderId) return note('sees his order done');
    if (stay.glances > patience) return goHome(seen);
    if (resume) return tap('continue', resume);
    if (state.state === 'error') return tap('retry', flow.loadOrders);
    if (state.pollPaused) tap('query', flow.manualQuery);
  }

  return {
    /** The order that his list has shown him as done. */
    doneOrderId: () => doneOrderId,
    tapAgain: () => void lastTap(),

    /** Whatever it is doing. */
    leavePage(): void {
      const seen = phone.seen();
      const screen = seen?.router.front();
      if (screen?.path === CASHIER) tap('back', screen.flow.close);
      else if (seen) goHome(seen);
    },

    /** Looks at the screen, and does at most one thing. */
    glance(seen: Seen): void {
      const screen = seen.router.front();
      if (screen !== stay.screen) stay = { screen, glances: 0, tries: 0 };
      stay.glances += 1;
      if (screen?.path === DASHBOARD) onDashboard(seen);
      if (screen?.path === CHECKOUT) onCheckout(screen.flow, seen);
      if (screen?.path === CASHIER) onCashier(screen.flow);
      if (screen?.path === ORDERS) onOrders(screen.flow, seen);
    },
  };
}
