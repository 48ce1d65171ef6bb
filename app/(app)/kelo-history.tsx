export { KeloHistoryScreen as default } from '@/components/commerce/history/KeloHistoryScreen';
