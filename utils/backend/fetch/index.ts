import type { HttpReply } from '@/platform/http';
import type { JsonRecord } from '@/utils/common/check';
import { BackendRouter } from './backend-router';
import type { BackendRequest } from './call';
import type { ApiRouteStatus } from './preferred-route';

export { currentBrand, currentEnv } from '@/utils/backend/runtime-config';
export { classifyFetchFailure, wasNeverSent } from './attempt';
export type { BackendRequest } from './call';
export { apiHeaders, brandPayloadKey, readAppVersion } from './identity';
export { hostnameOf, originOf } from './origin';
export { RouteAnswerError } from './route-send';

const router = new BackendRouter();

/** Takes a path or an absolute URL to the backend. Resolves to the reply of any status. */
export function backendFetch(target: string, options?: BackendRequest): Promise<HttpReply> {
  return router.fetch(target, options);
}

/** The absolute URL of a path on the origin in use. */
export const apiUrl = (target: string): string => router.url(target);

export function setDynamicApiOrigins(origins: readonly string[]): void {
  router.setDynamicOrigins(origins.filter((origin) => origin !== ''));
}

/** Takes the promise that settles when the stored dynamic origins have been read. */
export function setDynamicApiHydration(hydration: Promise<unknown>): void {
  router.inputs.hydration = hydration.catch(() => null); // The routing goes on without stored origins.
}

/** The handler is told each time no built-in origin can be reached. */
export function setBuiltInHostsExhaustedHandler(handler: () => unknown): void {
  router.inputs.exhaustedHandler = handler;
}

export const setApiRouteVpnUp = (up: boolean): void => router.setTunnelUp(up);

/** Null before the first report. */
export const getApiRouteVpnUp = (): boolean | null => router.inputs.tunnelUp;

/** Drops the preferred route; false when there was none. */
export const clearApiRouteForMemberDenied = (reason: string): boolean => router.clearForMemberDenied(reason);

/** Names who tells the network kind and the foreground flag to the markers of the member's lane. */
export function setMemberRtApiMarkerContext(provider: () => JsonRecord): void {
  router.inputs.markerContext = provider;
}

export function clearMemberRtApiMarkerContext(provider: () => JsonRecord): void {
  if (router.inputs.markerContext === provider) router.inputs.markerContext = null;
}

/** Member-ticket requests that went over the preferred route so far. */
export const getMemberTicketPreferredSentCount = (): number => router.ticketsOverPreferred;

/** Member-ticket requests that were tried again on a dynamic origin so far. */
export const getMemberTicketDynamicTriedCount = (): number => router.ticketRetry.dynamicTried;

export function getApiRouteStatus(): ApiRouteStatus & { vpnUp: boolean | 'unknown' } {
  return { ...router.preferred.status(), vpnUp: router.inputs.tunnelUp ?? 'unknown' };
}

export function formatApiRouteStatusLine(): string {
  const { current, since, strikes, vpnUp } = getApiRouteStatus();
  return `[ApiRoute] current=${current} since=${since} strikes=${strikes} vpnUp=${vpnUp}`;
}
