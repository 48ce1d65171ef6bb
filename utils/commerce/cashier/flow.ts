import { onAppStateChange } from '@/platform/app-state';
import { fetchProducts, productNames, readProducts, type ProductNames } from '@/utils/commerce/catalog';
import { purchaseSuccessText, urlOrigin } from '@/utils/commerce/order-view';
import type { OrderAnswer } from '@/utils/commerce/purchase';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import { createStore, type ScreenFlow, type ScreenGround } from '@/utils/screen';
import { createNavigationFilter } from './navigation-filter';
import { createOrderCheck } from './order-check';
import { createMessageHandler } from './page-messages';
import type { CashierState, CheckTrigger } from './state';

interface CashierParams {
  /** As the route carries it. */
  orderId: string | null;
  /** "orders" when that screen lies behind; anything else is the checkout. */
  from: string | null;
  hasWebView: boolean;
}

export interface CashierFlow extends ScreenFlow<CashierState> {
  /** The way back, from the top bar or the system's button. */
  close(): void;
  /** Of the error view. */
  retry(): void;
  manualQuery(): void;
  allowNavigation(url: string, isTopFrame: boolean): boolean;
  handleMessage(text: string): Promise<void>;
  pageFailed(): void;
}

const ORDERS = '/(app)/kelo-orders';

export function createCashierFlow({ clock, router }: ScreenGround, params: CashierParams): CashierFlow {
  const orderId = Number(params.orderId ?? NaN);
  const store = createStore<CashierState>({
    status: params.hasWebView ? 'loading' : 'unavailable',
    pageUrl: null,
    closing: false,
    pollPaused: false,
  });
  let isMounted = false;
  let isDone = false;
  let names: ProductNames = new Map();

  const { checkOrder, followAppState, stopPolling } = createOrderCheck(orderId, store, clock, {
    isOver: () => isDone || !isMounted,
    paid: celebrate,
    leave: leaveCashier,
    opened: showPage,
  });
  const filter = createNavigationFilter(() => void checkOrder('blocked'));

  function showPage(pageUrl: string | null): void {
    if (pageUrl === null || urlOrigin(pageUrl) === null) return store.set({ status: 'error' });
    filter.arriveAt(pageUrl);
    store.set({ status: 'ready', pageUrl });
  }

  function celebrate(answer: OrderAnswer): void {
    isDone = true;
    showToast(purchaseSuccessText(answer, names), 'success');
    router.dismissTo('/(app)/dashboard');
  }

  function leaveCashier(trigger: CheckTrigger): void {
    if (isDone) return;
    isDone = true;
    logApp('info', '[PURCHASE] cashier.close', { orderId, trigger });
    if (params.from !== 'orders') router.replace(ORDERS);
    else if (router.canGoBack()) router.back();
    else router.dismissTo(ORDERS);
  }

  async function loadNames(): Promise<void> {
    names = productNames(readProducts(await fetchProducts()));
  }

  return {
    store,
    allowNavigation: filter.allowNavigation,
    handleMessage: createMessageHandler(filter.pageOrigin, clock),
    manualQuery: () => void checkOrder('manual'),

    start() {
      isMounted = true;
      if (params.hasWebView) {
        void checkOrder('open');
        void loadNames();
      }
      const stopListening = onAppStateChange(followAppState);
      return () => {
        isMounted = false;
        stopListening();
        stopPolling();
      };
    },

    close() {
      if (store.get().status === 'ready') void checkOrder('close');
      else leaveCashier('close');
    },

    /** The member may have paid on it. Only his tap loads it again: by itself, a dead host would be asked for ever. */
    pageFailed() {
      if (store.get().status !== 'ready') return;
      store.set({ status: 'error', pageUrl: null });
      void checkOrder('page_failed');
    },

    retry() {
      store.set({ status: 'loading', pollPaused: false });
      void checkOrder('open');
    },
  };
}
