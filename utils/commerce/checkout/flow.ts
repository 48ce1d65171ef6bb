import { stopAll } from '@/utils/common/timers';
import { createStore, oneWayOut, type ScreenFlow, type ScreenGround } from '@/utils/screen';
import { createConfirmation } from './confirm';
import type { CheckoutContext } from './context';
import { loadCheckout } from './load';
import { INITIAL_STATE, type CheckoutState } from './state';
import { resumeOriginalOrder, submitPurchase } from './submit';

export interface CheckoutFlow extends ScreenFlow<CheckoutState> {
  focus(): () => void;
  loadCheckout(): Promise<void>;
  selectMethod(method: string): void;
  /** Orders a plan at once; a product that needs a preview only opens the confirmation. */
  submit(): Promise<void>;
  confirmPay(): Promise<void>;
  closeConfirm(trigger: 'x' | 'back'): void;
  /** Goes on paying the order that the message offers. */
  resumeOriginal(): Promise<void>;
  openOrders(): void;
}

/** Buys one product. That it is bought only once is the purchase engine's care; this words and leads on. */
export function createCheckoutFlow(ground: ScreenGround, productId: string | null): CheckoutFlow {
  const store = createStore(INITIAL_STATE);
  let isMounted = false;
  let isInFront = false;
  const whereHeIs = { isMounted: () => isMounted, isInFront: () => isInFront };
  const context: CheckoutContext = { ...ground, ...whereHeIs, store, productId };
  const confirmation = createConfirmation(context);
  const wayOut = oneWayOut(ground.router);

  return {
    store,
    start() {
      isMounted = true;
      void loadCheckout(context);
      return () => void (isMounted = false);
    },
    focus() {
      isInFront = true;
      return stopAll(wayOut.focus(), () => void (isInFront = false));
    },
    loadCheckout: () => loadCheckout(context),
    selectMethod: (method) => store.set({ method, message: null }),
    submit: () => (store.get().item?.requiresCheckoutPreview ? confirmation.open() : submitPurchase(context)),
    confirmPay: confirmation.pay,
    closeConfirm: confirmation.close,
    resumeOriginal: () => resumeOriginalOrder(context),
    openOrders: () => wayOut.push({ pathname: '/(app)/kelo-orders', params: store.get().message?.orders }),
  };
}
