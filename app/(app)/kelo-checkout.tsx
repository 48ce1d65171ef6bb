export { KeloCheckoutScreen as default } from '@/components/commerce/checkout/KeloCheckoutScreen';
