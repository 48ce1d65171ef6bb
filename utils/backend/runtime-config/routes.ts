import { asRecord } from '@/utils/common/check';
import { runtimeRecord } from './config';

/** Each route's key in the native route table, by what the route is for. */
export const ROUTE_KEYS = {
  anonymousLoginRoute: 'a',
  tokenRefreshRoute: 'b',
  passwordLoginRoute: 'c',
  logoutRoute: 'd',
  accountUpgradeRoute: 'e',
  nodeListRoute: 'f',
  deviceKickRoute: 'g',
  unusedRetryableRoute: 'h',
  pushTokenRoute: 'i',
  nodeManifestRoute: 'j',
  backendMyIpRoute: 'k',
  unusedRoute: 'l',
  tierInfoRoute: 'm',
  logReportRoute: 'n',
  connectivityReportRoute: 'o',
  connectReportRoute: 'p',
  disconnectReportRoute: 'q',
  heartbeatRoute: 's',
  userInfoRoute: 't',
  versionCheckRoute: 'u',
  changePasswordRoute: 'v',
} as const;

export type RouteKey = (typeof ROUTE_KEYS)[keyof typeof ROUTE_KEYS];

function readRoute(key: RouteKey): string {
  const path = asRecord(runtimeRecord()['r'])?.[key];
  return typeof path === 'string' ? path : '';
}

/** The backend's paths by route key, each read from the native part when it is asked for. */
export const apiRoutes: Readonly<Record<RouteKey, string>> = Object.defineProperties(
  {} as Record<RouteKey, string>,
  Object.fromEntries(Object.values(ROUTE_KEYS).map((key) => [key, { enumerable: true, get: () => readRoute(key) }])),
);

export function versionCheckPath(platform: string, version: string, brand?: string): string {
  const query = { platform, version, ...(brand && { brand }) };
  const pairs = Object.entries(query).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
  return `${apiRoutes[ROUTE_KEYS.versionCheckRoute]}?${pairs.join('&')}`;
}
