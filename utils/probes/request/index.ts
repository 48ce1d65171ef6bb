export { aRecordsUrl, ASK_FOR_DNS_JSON, readARecords } from './dns-json';
export {
  isCutShort,
  timedRequest,
  type BodyTimer,
  type ReplyHead,
  type RequestFailure,
  type RequestFailureKind,
  type RequestOutcome,
  type RequestSuccess,
  type TimedRequestOptions,
} from './timed-request';
