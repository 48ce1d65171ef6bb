import type { HttpRequest } from '@/platform/http';
import { apiHeaders } from './identity';

/** Of one attempt, unless the caller says otherwise. */
export const BACKEND_FETCH_TIMEOUT_MS = 12_000;
export const ROUTE_PROBE_TIMEOUT_FLOOR_MS = 5_000;

export interface BackendRequest extends HttpRequest {
  /** For each attempt. */
  timeoutMs?: number;
  /** Whether the built-in origins race; GET and HEAD do unless told otherwise, or sent once. */
  raceHosts?: boolean;
  /**
   * For a request that must not arrive twice: it goes to the built-in origin that last answered, and on to the next one
   * only when nothing of it was sent, or when a stranger has refused one without a token, such as a sign-in or a renewal.
   * `memberTicketRetry` tells of another exception.
   */
  sendOnce?: boolean;
  /**
   * For the requests that a member's tunnel lives on. Through a tunnel they get one more try, then a dynamic origin.
   * Without a tunnel, those that only read are raced, even with `sendOnce`, and sent once more over a dynamic origin.
   */
  memberTicketRetry?: boolean;
}

export function isReading({ method = 'GET' }: HttpRequest): boolean {
  return ['GET', 'HEAD'].includes(method.toUpperCase());
}

/** One request on its way through the routing. */
export interface Call {
  readonly request: HttpRequest;
  readonly timeoutMs: number;
  readonly probeTimeoutMs: number;
  /** May be answered with 304 and no body. */
  readonly conditional: boolean;
  readonly authed: boolean;
  readonly memberTicketRetry: boolean;
  /** How often the tunnel had changed when the request began. */
  readonly tunnelChanges: number;
  /** How many selections had probed to the end when the request began. */
  readonly passesAtStart: number;
}

function withCommonHeaders(own: Record<string, string>): Record<string, string> {
  const named = new Set(Object.keys(own).map((name) => name.toLowerCase()));
  const common = Object.entries(apiHeaders()).filter(([name]) => !named.has(name.toLowerCase()));
  return { ...Object.fromEntries(common), ...own };
}

export function prepareCall(options: BackendRequest, passesAtStart: number, tunnelChanges: number): Call {
  const { timeoutMs = BACKEND_FETCH_TIMEOUT_MS, headers: own = {}, method, body, redirect, signal } = options;
  const has = (...names: string[]) => Object.keys(own).some((name) => names.includes(name.toLowerCase()));
  return {
    request: { method, body, redirect, signal, headers: withCommonHeaders(own) },
    timeoutMs,
    probeTimeoutMs: Math.max(ROUTE_PROBE_TIMEOUT_FLOOR_MS, timeoutMs),
    conditional: has('if-none-match', 'if-modified-since'),
    authed: has('authorization'),
    memberTicketRetry: options.memberTicketRetry === true,
    tunnelChanges,
    passesAtStart,
  };
}
