/*
 * Makes one request for the pool and turns whatever comes of it into a value: a pool, or a reason
 * with a hint. The reason decides whether the caller tries again, and the hint is what it reports.
 */
import { apiFetch, ApiError, HttpStatusError } from '@/utils/api-interceptor';
import { classifyFetchFailure } from '@/utils/backend/fetch';
import { isTicketDenyError } from '@/utils/backend/message';
import { readPool, type SignedUrlPool } from './entry';

export const POOL_ENDPOINT = '/api/client/probe-signed-urls';

export type FailureReason = 'timeout' | '5xx' | '401' | '4xx' | 'network' | 'parse';

/** `hint` is the status as text, or the reason where no status tells more. */
type PoolAttempt =
  | { pool: SignedUrlPool; reason: null; hint: string }
  | { pool: null; reason: FailureReason; hint: string };

/**
 * A status that is not listed, such as 418, ends up as 'network' and so is retried.
 */
const REASON_BY_STATUS: Readonly<Record<number, FailureReason>> = {
  401: '401',
  403: '4xx',
  404: '4xx',
  429: '4xx',
  500: '5xx',
  502: '5xx',
  503: '5xx',
  504: '5xx',
};

/**
 * An `ApiError` carries its code in the reply's envelope, and that is looked up like an HTTP
 * status. 0 means that the error tells none.
 */
function statusOf(error: unknown): number {
  if (error instanceof HttpStatusError) return error.status;
  if (error instanceof ApiError) return error.code;
  return isTicketDenyError(error) ? error.httpStatus : 0;
}

const failed = (reason: FailureReason, hint: string = reason): PoolAttempt => ({ pool: null, reason, hint });

/** Asks the backend once. Never rejects. */
export async function requestPool(timeoutMs: number): Promise<PoolAttempt> {
  try {
    const data = await apiFetch(POOL_ENDPOINT, undefined, { method: 'GET', timeout: timeoutMs, silent: true });
    const pool = readPool(data);
    return pool ? { pool, reason: null, hint: '200' } : failed('parse');
  } catch (error) {
    // Timeouts are sorted out first, because without a status they would count as 'network'.
    if (classifyFetchFailure(error) === 'timeout') return failed('timeout');
    const status = statusOf(error);
    const reason = REASON_BY_STATUS[status];
    return reason ? failed(reason, String(status)) : failed('network');
  }
}
