export { createStoreFlow } from './flow';
export { isOnSale, shopStatus, type ShopStatus } from './sale';
export { storeShelves, storeView, type MemberCard, type StoreView } from './view';
