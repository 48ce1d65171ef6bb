import { LOCAL_SERVICE_PORT } from '@/settings/development';
import {
  createHttp,
  HttpFailure,
  type HttpFailureKind,
  type HttpFetch,
  type HttpReply,
  type HttpRequest,
} from './http-core';

export { HttpFailure, type HttpFailureKind, type HttpFetch, type HttpReply, type HttpRequest } from './http-core';

/** Set in this header when the local service plays a failure of the way to a host. */
const FAULT_HEADER = 'x-transport-fault';
const FAULTS: readonly string[] = ['dns', 'refused', 'timeout', 'redirect'] satisfies HttpFailureKind[];

function servicePrefix(): string {
  const { veltraneServiceOrigin: chosen } = globalThis as { veltraneServiceOrigin?: unknown };
  const origin = typeof chosen === 'string' ? chosen : `http://127.0.0.1:${LOCAL_SERVICE_PORT}`;
  return `${origin}/@host/`;
}

/** Every host is played by the local service, so that nothing leaves the machine. */
const fetchFromService: HttpFetch = async (url, { headers, redirect, ...init }) => {
  const { protocol, host, pathname, search } = new URL(url);
  const prefix = servicePrefix();
  const reply = await fetch(`${prefix}${host}${pathname}${search}`, {
    ...init,
    headers: protocol === 'http:' ? { ...headers, 'x-forwarded-proto': 'http' } : headers,
    // A refused redirect looks like any other failure to a script; one that is not followed does not.
    redirect: redirect === 'error' ? 'manual' : redirect,
    cache: 'no-store',
    credentials: 'omit',
  });
  if (reply.type === 'opaqueredirect') throw new HttpFailure('redirect', `${host} answered with a redirect`);
  const fault = reply.headers.get(FAULT_HEADER);
  if (fault !== null) {
    throw new HttpFailure(FAULTS.includes(fault) ? (fault as HttpFailureKind) : 'network', `${host}: ${fault}`);
  }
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
