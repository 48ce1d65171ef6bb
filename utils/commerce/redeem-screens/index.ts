/** The two screens of promo codes: entering one, and the list of those redeemed. */
export { createRedeemInputFlow, type RedeemResultView } from './input';
export { createRedeemRecordsFlow } from './records';
export { redeemRecordsView, type RedeemRecordRow, type RedeemRecordsView } from './records-view';
