import { createHttp, readUntil, type HttpFetch, type HttpReply, type HttpRequest } from './http-core';
import { FAULT_HEADER, playedFailure, playedHeaders, type TunnelWay } from './http-played';
import { playedAddress, servicePrefix } from './service-address.web';

export { HttpFailure, isDiskHost, type HttpFailureKind, type HttpReply, type HttpRequest } from './http-core';

/** The simulated engine puts itself here once it runs. */
const page = globalThis as { veltraneEngine?: { way(): TunnelWay | null } };

/** Every host is played by the local service, so that nothing leaves the machine. */
const fetchFromService: HttpFetch = async (url, { headers, redirect, ...init }) => {
  const { protocol, hostname } = new URL(url);
  const prefix = servicePrefix(hostname);
  const reply = await fetch(playedAddress(url), {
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
    arrayBuffer: (limit) => (limit === undefined ? reply.arrayBuffer() : readUntil(limit, reply.body)),
  };
};

const http = createHttp(fetchFromService);

export function httpRequest(url: string, request?: HttpRequest): Promise<HttpReply> {
  return http.request(url, request);
}

export function setHttpFetch(fetch: HttpFetch | null): void {
  http.setFetch(fetch);
}
