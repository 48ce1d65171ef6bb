import { API_BOOTSTRAP_GET_TIMEOUT_MS, API_DEFAULT_TIMEOUT_MS, API_TELEMETRY_TIMEOUT_MS } from '@/settings/backend';
import { originOf } from '@/utils/backend/fetch';
import { apiRoutes, type RouteKey } from '@/utils/backend/runtime-config';

/** How a request is treated, by what its path is for. */
export interface RequestClass {
  /** Sent without a token: the sign-in, renewal and sign-out requests. */
  isPublic: boolean;
  /** Best effort: may be lost. */
  isTelemetry: boolean;
  retries: number;
  timeoutMs: number;
}

const routesOf = (keys: readonly RouteKey[]) => keys.map((key) => apiRoutes[key]).filter((route) => route !== '');

export function classifyRequest(target: string, method: string): RequestClass {
  const path = target.slice(originOf(target)?.length ?? 0);
  const bare = `/${path}`.replace(/^\/\//, '/').split('?', 1)[0] ?? '';
  const begins = (...keys: RouteKey[]) => routesOf(keys).some((route) => path.startsWith(route));
  const isTelemetry = begins('o');
  const isBootstrap = method === 'GET' && begins('f', 'u');
  return {
    isPublic: routesOf(['c', 'a', 'b', 'd']).some((route) => bare === route || bare.startsWith(`${route}/`)),
    isTelemetry,
    retries: isTelemetry ? 0 : begins('s', 'f', 'h') ? 2 : begins('c', 'a', 'b') ? 1 : 0,
    timeoutMs: isTelemetry ? API_TELEMETRY_TIMEOUT_MS : isBootstrap ? API_BOOTSTRAP_GET_TIMEOUT_MS : API_DEFAULT_TIMEOUT_MS,
  };
}
