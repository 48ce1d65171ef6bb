import { LOCAL_SERVICE_PORT } from '@/settings/development';
import { createHttp, type HttpFetch, type HttpReply, type HttpRequest } from './http-core';
import { FAULT_HEADER, playedFailure, playedHeaders, type TunnelWay } from './http-played';

export { HttpFailure, type HttpFailureKind, type HttpFetch, type HttpReply, type HttpRequest } from './http-core';

/** A test names its own service here, and the simulated engine puts itself here once it runs. */
const page = globalThis as { veltraneServiceOrigin?: string; veltraneEngine?: { way(): TunnelWay | null } };

/**
 * A browser keeps six connections to an origin, so a few stalled hosts would hold up all others
 * if they shared one. Every name under "localhost" leads to this machine.
 */
function servicePrefix(hostname: string): string {
  const port = page.veltraneServiceOrigin ? new URL(page.veltraneServiceOrigin).port : LOCAL_SERVICE_PORT;
  return `http://${hostname.replace(/[^a-z\d.-]/g, '-')}.localhost:${port}/@host/`;
}

/** Every host is played by the local service, so that nothing leaves the machine. */
const fetchFromService: HttpFetch = async (url, { headers, redirect, ...init }) => {
  const { protocol, host, hostname, pathname, search } = new URL(url);
  const prefix = servicePrefix(hostname);
  const reply = await fetch(`${prefix}${host}${pathname}${search}`, {
    ...init,
    headers: playedHeaders(url, headers, page.veltraneEngine?.way() ?? null),
    // A refused redirect looks like any other failure to a script; one that is not followed does not.
    redirect: redirect === 'error' ? 'manual' : redirect,
    cache: 'no-store',
    credentials: 'omit',
  });
  const fault = reply.type === 'opaqueredirect' ? 'redirect' : reply.headers.get(FAULT_HEADER);
  if (fault !== null) throw playedFailure(fault, hostname);
  return {
    status: reply.status,
    statusText: reply.statusText,
    ok: reply.ok,
    url: reply.url.startsWith(prefix) ? `${protocol}//${reply.url.slice(prefix.length)}` : reply.url,
    headers: reply.headers,
    arrayBuffer: () => reply.arrayBuffer(),
  };
};

const http = createHttp(fetchFromService);

export function httpRequest(url: string, request?: HttpRequest): Promise<HttpReply> {
  return http.request(url, request);
}

export function setHttpFetch(fetch: HttpFetch | null): void {
  http.setFetch(fetch);
}
