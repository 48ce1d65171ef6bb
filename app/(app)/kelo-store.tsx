export { KeloStoreScreen as default } from '@/components/commerce/store/KeloStoreScreen';
