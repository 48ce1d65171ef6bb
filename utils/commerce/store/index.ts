export { createStoreFlow, type StoreFlow } from './flow';
export { isOnSale, shopStatus, type ShopStatus } from './sale';
export type { StoreState, StoreStatus } from './state';
export { storeShelves, storeView, type MemberCard, type StoreView } from './view';
