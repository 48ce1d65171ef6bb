export { RedeemInputScreen as default } from '@/components/redeem/RedeemInputScreen';
