import { asFiniteNumber, asRecord, asText } from '@/utils/common/check';
import type { MemberApiResult } from '@/utils/member-api';

/** The code that the service itself put into a refusal, as opposed to one made up from its status. */
export function publicErrorCode({ data }: MemberApiResult): string | null {
  return asText(asRecord(data)?.['errorCode']);
}

/** The pause that the service asks for, in seconds. */
export function rateLimitRetryAfter({ data, retryAfterSec }: MemberApiResult): number | null {
  return asFiniteNumber(asRecord(data)?.['retryAfter']) ?? retryAfterSec ?? null;
}

/** As `rateLimitRetryAfter`, for a reply that says "too many requests". */
export function throttledFor(res: MemberApiResult): number | null {
  return res.httpStatus === 429 ? rateLimitRetryAfter(res) : null;
}

/** The service may have done the work without saying so. */
export function replyMayHaveLanded({ errorCode, httpStatus }: MemberApiResult): boolean {
  return errorCode === 'TIMEOUT' || httpStatus >= 500;
}

/** A time-out has no status either, but may have landed. */
export function neverReachedService(res: MemberApiResult): boolean {
  return !replyMayHaveLanded(res) && (res.httpStatus === 0 || res.httpStatus === 401 || res.code === 401);
}

/** An answer that says no, as opposed to one that broke off or cannot be read. */
export function isRefusal({ ok, httpStatus, code }: MemberApiResult): boolean {
  return !ok && ((httpStatus >= 400 && httpStatus < 500) || (code !== null && code !== 0));
}

/** The service itself says that it knows no such thing. A bare 404 may come from anything on the way there. */
export function isUnknownToService({ ok, httpStatus, code }: MemberApiResult): boolean {
  return !ok && httpStatus === 404 && code !== null;
}

/** What a refusal leaves in the attempt's `lastCode`. A bare "too many requests" says nothing against the attempt. */
export function stopCodeOf(res: MemberApiResult): string | null {
  return publicErrorCode(res) ?? (res.httpStatus === 429 ? null : `HTTP_${res.httpStatus}`);
}
