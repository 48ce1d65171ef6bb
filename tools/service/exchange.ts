import { WAY_HEADER, type NamedFault, type TunnelWay } from '@/platform/http-played';
import { asRecord, parseJson, type JsonRecord } from '@/utils/common/check';

export interface ServiceRequest {
  method: string;
  /** The host that the app meant to reach, without a port. */
  host: string;
  port: number;
  path: string;
  query: URLSearchParams;
  /** Parts of the path that its route leaves open. */
  params: Record<string, string>;
  header(name: string): string | null;
  bytes: Buffer;
  /** The JSON object in the body; empty when there is none. */
  body: JsonRecord;
  /** The tunnel that it came through; null when it came directly. */
  way: TunnelWay | null;
  /** Aborts when the app gives the request up before its reply has ended. */
  signal: AbortSignal;
}

export function serviceRequest(
  url: URL,
  sent: Pick<ServiceRequest, 'method' | 'header' | 'bytes' | 'signal'>,
): ServiceRequest {
  return {
    ...sent,
    host: url.hostname,
    port: Number(url.port) || (sent.header('x-forwarded-proto') === 'http' ? 80 : 443),
    path: url.pathname,
    query: url.searchParams,
    params: {},
    body: asRecord(parseJson(sent.bytes.toString() || '{}')) ?? {},
    way: parseJson(decodeURIComponent(sent.header(WAY_HEADER) ?? 'null')) as TunnelWay | null,
  };
}

/** How a body comes when it does not come at once: half of it and no more, half and a cut, or bit by bit. */
export type BodyFlow = 'stalled' | 'broken' | { trickleMs: number };

export interface Reply {
  status: number;
  headers?: Record<string, string>;
  /** Bytes are sent as they are, any other object as JSON. */
  body?: string | Uint8Array | object;
  flow?: BodyFlow;
}

/** What a request ends in that gets no reply. "drop" closes the connection without a word. */
export type TransportFault = NamedFault | 'drop';

/** Answers for the whole outside world, or tells why no answer would come back from it. */
export type Answer = (request: ServiceRequest) => Promise<Reply | TransportFault>;

export type Handler = (request: ServiceRequest) => Reply | Promise<Reply>;

/** Handlers by "METHOD /path"; a part that begins with ":" is open. */
export type Routes = Record<string, Handler>;

/** The path under which the service plays an address of the outside world. */
export function playedPath(address: string): string {
  const { host, pathname, search } = new URL(address);
  return `/@host/${host}${pathname}${search}`;
}

/** Statuses of refusals; a code that is not listed goes out as 400. */
const REFUSAL_STATUS: Record<string, number> = {
  LOGIN_INVALID: 401,
  TOKEN_INVALID: 401,
  DEVICE_SESSION_REVOKED: 401,
  DEVICE_LIMIT_REACHED: 403,
  DEVICE_NOT_AUTHORIZED: 403,
  NO_ENTITLEMENT: 403,
  APP_VERSION_TOO_OLD: 403,
  PAYMENT_DISABLED: 403,
  NOT_FOUND: 404,
  MEMBER_SERVICE_PROFILE_NOT_FOUND: 404,
  PAYMENT_ATTEMPT_NOT_FOUND: 404,
  MEMBER_EMAIL_ALREADY_REGISTERED: 409,
  MEMBER_USERNAME_ALREADY_REGISTERED: 409,
  CONCURRENT_CONNECTION_LIMIT: 409,
  MEMBER_V3_MATERIALIZATION_PENDING: 409,
  MEMBER_NATIVE_POLICY_STALE: 409,
  MEMBER_NATIVE_POLICY_LEASE_EXPIRED: 409,
  TIER_POLICY_CHANGE_IN_PROGRESS: 409,
  IDEMPOTENCY_CONFLICT: 409,
  CHECKOUT_ALREADY_SUBMITTED: 409,
  QUOTA_RESET_PAYMENT_PENDING: 409,
  ORDER_CREATE_PENDING_RECOVERY: 409,
  VALIDATION_FAILED: 422,
  RATE_LIMITED: 429,
  MEMBER_EMAIL_DELIVERY_FAILED: 502,
  PAYMENT_PROVIDER_REJECTED: 502,
  PAYMENT_CREATE_UNKNOWN: 502,
  BACKEND_TEMPORARY_FAILURE: 503,
  MEMBER_REGISTRATION_UNAVAILABLE: 503,
};

export function success(data: unknown): Reply {
  return { status: 200, body: { code: 0, msg: 'ok', data } };
}

export function refusal(errorCode: string, details: JsonRecord = {}, headers?: Record<string, string>): Reply {
  const status = REFUSAL_STATUS[errorCode] ?? 400;
  const body = { code: status, msg: '请求未被接受', data: { errorCode, ...details } };
  return { status, body, ...(headers && { headers }) };
}

export function tooManyRequests(waitMs: number): Reply {
  return refusal('RATE_LIMITED', {}, { 'retry-after': String(Math.ceil(waitMs / 1000)) });
}

/** One page of a list, with the cursor that leads to the next one. */
export function pageOf<Item>(items: readonly Item[], query: URLSearchParams) {
  const from = Number(query.get('cursor') ?? 0) || 0;
  const end = from + (Number(query.get('limit')) || 20);
  return { items: items.slice(from, end), nextCursor: end < items.length ? String(end) : null };
}
