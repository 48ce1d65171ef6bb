/*
 * Fetches the node list and derives from a token the user to whom a kept list belongs.
 */
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, currentBrand, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { getUserIdFromToken } from '@/utils/credentials/jwt';

export function fetchLiveIpList(): Promise<unknown> {
  return apiFetch(apiRoutes[ROUTE_KEYS.nodeListRoute], null, { method: 'GET', silent: true });
}

/** Whose node list a kept one is: a brand's and a user's. */
export function buildNodeCacheScopeKey(token: string | null): string | null {
  const userId = token && getUserIdFromToken(token);
  return userId ? `${currentBrand()}:${userId}` : null;
}

export function resolveNodeCacheUserId(token: string | null): number | null {
  // No token or no usable id becomes 0, which the next line turns into null along with negative
  // and infinite ids.
  const userId = (token && getUserIdFromToken(token)) || 0;
  return Number.isFinite(userId) && userId > 0 ? userId : null;
}
