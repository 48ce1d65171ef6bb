export { KeloStoreScreen as default } from '@/components/commerce/shop/KeloStoreScreen';
