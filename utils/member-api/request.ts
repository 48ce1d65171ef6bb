import { HttpFailure, type HttpReply } from '@/platform/http';
import { apiUrl, backendFetch } from '@/utils/backend-fetch';
import { asFiniteNumber, asRecord, asText, errorMessage, parseJson } from '@/utils/check';
import { isCnSimEnabled } from '@/utils/node-list-keys';
import { failedResult, type MemberApiResult } from './result';
import { parseRetryAfter } from './retry-after';
import { memberTicketHeaders } from './ticket-version';

export interface MemberRequestOptions {
  /** The member access token of a call that needs one. */
  token?: string;
  ticketVersion?: number;
  /** Sent as JSON. */
  body?: Readonly<Record<string, unknown>>;
  /** An absolute URL in front of the path, in place of the current API origin. */
  base?: string;
  /** Another try over another road when the request cannot reach the service. */
  memberTicketRetry?: boolean;
  signal?: AbortSignal;
}

async function readReply(reply: HttpReply): Promise<MemberApiResult> {
  const { status } = reply;
  const json = parseJson(await reply.text());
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
  const kind = error instanceof HttpFailure ? error.kind : null;
  const { name, timedOut, httpStatus } = asRecord(error) ?? {};
  const ended = kind === 'timeout' || kind === 'aborted' || name === 'AbortError' || timedOut === true;
  if (ended || /abort|timeout|timed out/i.test(errorMessage(error))) return failedResult('TIMEOUT');
  const status = asFiniteNumber(httpStatus);
  return status !== null && status >= 500 ? failedResult(`HTTP_${status}`, status) : failedResult('NETWORK_ERROR');
}

/** Sends one call to the member service. Every failure becomes a result. */
export async function request(
  method: 'GET' | 'POST' | 'DELETE',
  path: string,
  { token, ticketVersion, body, base = '', memberTicketRetry, signal }: MemberRequestOptions = {},
): Promise<MemberApiResult> {
  try {
    const reply = await backendFetch(apiUrl(base + path), {
      method,
      headers: {
        'Content-Type': 'application/json',
        ...(isCnSimEnabled() && { 'CF-IPCountry': 'CN' }),
        ...(token !== undefined && { Authorization: `Bearer ${token}` }),
        ...(ticketVersion !== undefined && memberTicketHeaders(ticketVersion)),
      },
      ...(body && { body: JSON.stringify(body) }),
      ...(memberTicketRetry && { memberTicketRetry }),
      ...(signal && { signal }),
    });
    return await readReply(reply);
  } catch (error) {
    return readFailure(error);
  }
}
