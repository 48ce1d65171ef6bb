import type { ProductNames } from '@/utils/commerce/catalog';
import type { PaymentOrder } from '@/utils/commerce/purchase';
import type { ScreenGround, Store } from '@/utils/screen';

export interface OrdersState {
  state: 'loading' | 'ready' | 'error';
  orders: readonly PaymentOrder[];
  /** Null when there is no further page. */
  nextCursor: string | null;
  loadingMore: boolean;
  names: ProductNames;
  /** The version of the member's subscription, without which no plan reads as his. */
  memberVer: number | null;
  /** The open order that is polled, and since when. */
  watched: { order: PaymentOrder; since: number } | null;
  /** The last "continue" led to no payment page. */
  cashierFailed: boolean;
  pollPaused: boolean;
  /** Polling gave up while it was still looking for the order of a stored attempt. */
  recoveryUnsure: boolean;
}

export const INITIAL_STATE: OrdersState = {
  state: 'loading',
  orders: [],
  nextCursor: null,
  loadingMore: false,
  names: new Map(),
  memberVer: null,
  watched: null,
  cashierFailed: false,
  pollPaused: false,
  recoveryUnsure: false,
};

export interface OrdersContext extends ScreenGround {
  store: Store<OrdersState>;
  isMounted(): boolean;
  isFocused(): boolean;
}

/** An order that is not listed yet goes first. */
export function upsert(store: Store<OrdersState>, order: PaymentOrder): void {
  const { orders } = store.get();
  const at = orders.findIndex(({ orderId }) => orderId === order.orderId);
  store.set({ orders: at < 0 ? [order, ...orders] : orders.map((listed, i) => (i === at ? order : listed)) });
}
