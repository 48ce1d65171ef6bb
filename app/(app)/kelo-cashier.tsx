export { KeloCashierScreen as default } from '@/components/commerce/cashier/KeloCashierScreen';
