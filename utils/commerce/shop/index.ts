export { createShopFlow } from './flow';
export { isOnSale, shopStatus, type ShopStatus } from './sale';
export { shopShelves, shopView, type MemberCard, type ShopView } from './view';
