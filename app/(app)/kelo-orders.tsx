export { KeloOrdersScreen as default } from '@/components/commerce/orders/KeloOrdersScreen';
