export { aRecordsUrl, ASK_FOR_DNS_JSON, readARecords } from './dns-json';
export {
  isCutShort,
  timedRequest,
  type ReplyHead,
  type RequestFailure,
  type RequestFailureKind,
  type RequestOutcome,
  type RequestSuccess,
} from './timed-request';
