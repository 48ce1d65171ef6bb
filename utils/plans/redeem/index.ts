export { formatExpiryCountdown, formatRedeemedAt, formatTrafficMb, formatTrafficParts } from './format';
export { fetchRedeemRecords, isRecordActive, type RedeemRecord, type RedeemRecordsResult } from './records';
