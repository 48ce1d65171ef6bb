/*
 * Sends calls to the backend's JSON API, with retries around each attempt and token renewal inside
 * it. `apiFetch` classifies the path and repeats `send` after failures that may pass; `send` reads
 * the token, makes the request and hands the reply to `readEnvelope` or `readRefusal`. Their
 * outcome holds either the data or the marks for another go.
 */
import { apiUrl, backendFetch, originOf, type BackendRequest } from '@/utils/backend/fetch';
import { asFiniteNumber, asRecord } from '@/utils/common/check';
import { sleep } from '@/utils/common/clock';
import { sleepUnlessAborted } from '@/utils/common/deadline';
import { tokenManager } from '@/utils/credentials/token-manager';
import { currentSessionEpoch, type Call, type RenewalMarks } from './call';
import { ApiError } from './errors';
import { reportFailedCall } from './failure';
import { noteManifestSchemaVersion } from './manifest-version';
import { readEnvelope, readRefusal, type Outcome } from './reply';
import { classifyRequest, type RequestClass } from './request-class';

const API_RETRY_BASE_DELAY_MS = 1_000;

export interface ApiRequest extends Omit<BackendRequest, 'timeoutMs' | 'raceHosts'> {
  /** In ms; the path decides when absent. */
  timeout?: number;
  /** Shows no toast. */
  silent?: boolean;
}

/** A server that fails is asked once more at most. */
export function effectiveRetryCap(error: unknown, retries: number): number {
  const status = asFiniteNumber(asRecord(error)?.['status']) ?? 0;
  // With 3 retries allowed, a 503 leaves 1, while an error without a status keeps all 3.
  return status >= 500 && status <= 599 ? Math.min(retries, 1) : retries;
}

/**
 * Asks the backend's JSON API and resolves to the data of its reply. What went wrong is
 * logged and, unless the call is silent, shown to the member before the call rejects.
 */
export async function apiFetch(path: string, data?: unknown, options: ApiRequest = {}): Promise<unknown> {
  const treatment = classifyRequest(path, options.method ?? 'POST');
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await send(path, data, options, treatment, {});
    } catch (error) {
      // An `ApiError` is final at once. Attempts count from 0, so 2 retries make 3 requests at
      // most.
      if (error instanceof ApiError || attempt >= effectiveRetryCap(error, treatment.retries)) throw error;
      const { signal } = options;
      // Doubles each time: 1 s, 2 s, 4 s.
      const delayMs = API_RETRY_BASE_DELAY_MS * 2 ** attempt;
      await (signal ? sleepUnlessAborted(delayMs, signal) : sleep(delayMs));
      if (signal?.aborted) throw error;
    }
  }
}

async function send(
  path: string,
  data: unknown,
  options: ApiRequest,
  treatment: RequestClass,
  marks: RenewalMarks,
): Promise<unknown> {
  const { method = 'POST', timeout = treatment.timeoutMs, silent = false, headers, body, ...rest } = options;
  const absolute = apiUrl(path);
  const url = absolute.slice(originOf(absolute)?.length ?? 0);
  // Read before the token is awaited, so a sign-in during that wait makes the call count as one of
  // an earlier session.
  const sessionEpoch = currentSessionEpoch();
  const token = await readToken(treatment);
  const call: Call = {
    method,
    url,
    treatment,
    timeoutMs: timeout,
    silent,
    startedAt: Date.now(),
    marks,
    token,
    sessionEpoch,
  };
  // The caller's headers can replace the content type, but the `Authorization` set here comes last
  // and wins. `body` from the options is used only when `data` is null or undefined.
  const request: BackendRequest = {
    ...rest,
    method,
    body: data == null ? body : JSON.stringify(data),
    headers: { 'Content-Type': 'application/json', ...headers, ...(token && { Authorization: `Bearer ${token}` }) },
    timeoutMs: timeout,
    raceHosts: method === 'GET' || treatment.isTelemetry,
  };
  let outcome: Outcome;
  try {
    const reply = await backendFetch(path, request);
    const elapsedMs = Date.now() - call.startedAt;
    noteManifestSchemaVersion(reply);
    outcome = await (reply.ok ? readEnvelope : readRefusal)(call, reply, elapsedMs);
  } catch (error) {
    reportFailedCall(call, error);
    throw error;
  }
  // Outside the `try`, so a failure of the repeated request is reported by its own `send` and not
  // a second time here. The marks travel along, which lets the next 401 see which renewals were
  // used up.
  return 'data' in outcome ? outcome.data : send(path, data, options, treatment, outcome.again);
}

async function readToken({ isPublic }: RequestClass): Promise<string | null> {
  if (isPublic) return null;
  const token = await tokenManager.getBearerToken();
  if (!token) throw new Error('请先登录');
  return token;
}
