/** Promo codes: redeeming one, what is left of those redeemed, and how traffic and times are written. */
export { REDEEM_ERROR_TEXT, redeemErrorMessage, type RedeemErrorCode } from './errors';
export {
  formatExpiryCountdown,
  formatRedeemedAt,
  formatTrafficMb,
  formatTrafficParts,
  formatValidDuration,
} from './format';
export { fetchRedeemRecords, isRecordActive, type RedeemRecord, type RedeemRecordsResult } from './records';
export { redeemPromoCode, type RedeemResult } from './redeem';
