export { RedeemRecordsScreen as default } from '@/components/redeem/RedeemRecordsScreen';
