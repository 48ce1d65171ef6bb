/** The member's orders: the list, the one open purchase that is followed until it settles, and paying it after all. */
export { createOrdersFlow, type OrdersFlow } from './flow';
export type { OrdersState } from './state';
export { orderCards, orderNotices, type OrderCard } from './view';
