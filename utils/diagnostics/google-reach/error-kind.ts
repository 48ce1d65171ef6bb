import { isCutShort, type RequestFailure } from '@/utils/probes/request';

/** The dashboard and the backend read this text, so it stands for a time-out of any length. */
const TIMED_OUT = 'aborted-5s-timeout';
const MESSAGE_LIMIT = 64;

export function errorKindOf(failure: RequestFailure): string {
  return isCutShort(failure.kind) ? TIMED_OUT : failure.message.slice(0, MESSAGE_LIMIT) || 'unknown';
}
