export { KeloUsageScreen as default } from '@/components/commerce/usage/KeloUsageScreen';
