export { readARecords } from './dns-answer';
export {
  timedRequest,
  type BodyTimer,
  type ReplyHead,
  type RequestFailure,
  type RequestFailureKind,
  type RequestOutcome,
  type RequestSuccess,
  type TimedRequestOptions,
} from './timed-request';
