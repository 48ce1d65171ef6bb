import { API_BOOTSTRAP_GET_TIMEOUT_MS, API_DEFAULT_TIMEOUT_MS, API_TELEMETRY_TIMEOUT_MS } from '@/settings/backend';
import { originOf } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS, type RouteKey } from '@/utils/backend/runtime-config';

/** How a request is treated, by what its path is for. */
export interface RequestClass {
  /** Sent without a token: the sign-in, renewal and sign-out requests. */
  isPublic: boolean;
  /** Best effort: may be lost. */
  isTelemetry: boolean;
  retries: number;
  timeoutMs: number;
}

const SESSION_ROUTES = [ROUTE_KEYS.passwordLoginRoute, ROUTE_KEYS.anonymousLoginRoute, ROUTE_KEYS.tokenRefreshRoute];
const RETRIED_ROUTES = [ROUTE_KEYS.heartbeatRoute, ROUTE_KEYS.nodeListRoute, ROUTE_KEYS.unusedRetryableRoute];
const PUBLIC_ROUTES = [...SESSION_ROUTES, ROUTE_KEYS.logoutRoute];

const routesOf = (keys: readonly RouteKey[]) => keys.map((key) => apiRoutes[key]).filter((route) => route !== '');

export function classifyRequest(target: string, method: string): RequestClass {
  const path = target.slice(originOf(target)?.length ?? 0);
  const bare = `/${path}`.replace(/^\/\//, '/').split('?', 1)[0] ?? '';
  const begins = (...keys: RouteKey[]) => routesOf(keys).some((route) => path.startsWith(route));
  const isTelemetry = begins(ROUTE_KEYS.connectivityReportRoute);
  const isBootstrap = method === 'GET' && begins(ROUTE_KEYS.nodeListRoute, ROUTE_KEYS.versionCheckRoute);
  return {
    isPublic: routesOf(PUBLIC_ROUTES).some((route) => bare === route || bare.startsWith(`${route}/`)),
    isTelemetry,
    retries: isTelemetry ? 0 : begins(...RETRIED_ROUTES) ? 2 : begins(...SESSION_ROUTES) ? 1 : 0,
    timeoutMs: isTelemetry ? API_TELEMETRY_TIMEOUT_MS : isBootstrap ? API_BOOTSTRAP_GET_TIMEOUT_MS : API_DEFAULT_TIMEOUT_MS,
  };
}
