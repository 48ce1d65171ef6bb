import type { HttpReply } from '@/platform/http';
import { backendFetch, classifyFetchFailure, RouteAnswerError, wasNeverSent } from '@/utils/backend/fetch';
import { asFiniteNumber, asRecord, asText, errorMessage, parseJson } from '@/utils/common/check';
import { isCnSimEnabled } from '@/utils/backend/build-flavour';
import { failedResult, type MemberApiResult } from './result';
import { parseRetryAfter } from './retry-after';
import { memberTicketHeaders } from './ticket-version';

interface MemberRequestOptions {
  /** The member access token of a call that needs one. */
  token?: string;
  ticketVersion?: number;
  /** Sent as JSON. */
  body?: Readonly<Record<string, unknown>>;
  /** An absolute URL in front of the path, in place of the current API origin. */
  base?: string;
  /** Another try over another road when the request cannot reach the service. */
  memberTicketRetry?: boolean;
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** Whether the time ran out or the caller gave up. */
export function isTimeout(error: unknown): boolean {
  return classifyFetchFailure(error) === 'timeout' || /abort/i.test(errorMessage(error));
}

/** A body that breaks off says nothing, but the service was reached and its status counts. */
function readBody(reply: HttpReply): Promise<string> {
  return reply.text().catch((error: unknown) => {
    if (isTimeout(error)) throw error;
    return '';
  });
}

async function readReply(reply: HttpReply): Promise<MemberApiResult> {
  const { status } = reply;
  const json = parseJson(await readBody(reply));
  const envelope = asRecord(json) ?? {};
  const { data = null } = envelope;
  const code = asFiniteNumber(envelope['code']);
  const refused = json !== null && code !== 0;
  const retryAfterSec = parseRetryAfter(reply.header('retry-after'), Date.now());
  return {
    ok: reply.ok && code === 0,
    httpStatus: status,
    data,
    errorCode: refused ? (asText(asRecord(data)?.['errorCode']) ?? `HTTP_${status}`) : null,
    code,
    msg: typeof envelope['msg'] === 'string' ? envelope['msg'] : null,
    ...(retryAfterSec !== null && { retryAfterSec }),
  };
}

function readFailure(error: unknown): MemberApiResult {
  if (isTimeout(error)) return failedResult('TIMEOUT');
  const status = error instanceof RouteAnswerError ? error.httpStatus : 0;
  if (status >= 500) return failedResult(`HTTP_${status}`, status);
  return { ...failedResult('NETWORK_ERROR'), ...(wasNeverSent(error) && { neverSent: true }) };
}

/** Sends one call to the member service. Every failure becomes a result. */
export async function request(
  method: 'GET' | 'POST' | 'DELETE',
  path: string,
  { token, ticketVersion, body, base = '', memberTicketRetry, timeoutMs, signal }: MemberRequestOptions = {},
): Promise<MemberApiResult> {
  try {
    const reply = await backendFetch(base + path, {
      method,
      sendOnce: true,
      headers: {
        'Content-Type': 'application/json',
        ...(isCnSimEnabled() && { 'CF-IPCountry': 'CN' }),
        ...(token !== undefined && { Authorization: `Bearer ${token}` }),
        ...(ticketVersion !== undefined && memberTicketHeaders(ticketVersion)),
      },
      ...(body && { body: JSON.stringify(body) }),
      ...(memberTicketRetry && { memberTicketRetry }),
      ...(timeoutMs !== undefined && { timeoutMs }),
      ...(signal && { signal }),
    });
    return await readReply(reply);
  } catch (error) {
    return readFailure(error);
  }
}

/** Sends a call about one item of a collection. Whatever its id holds, it stays one segment of the path. */
export async function requestItem(
  method: 'GET' | 'DELETE',
  collection: string,
  id: string,
  token: string,
): Promise<MemberApiResult> {
  // No encoding hides these from a URL parser: they would name the collection or its parent.
  if (['', '.', '..'].includes(id)) return failedResult('MEMBER_AUTH_INVALID_INPUT');
  return request(method, `${collection}/${encodeURIComponent(id)}`, { token });
}
