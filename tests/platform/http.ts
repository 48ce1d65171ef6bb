import { createHttp, HttpFailure, isDiskHost, type HttpFetch, type HttpReply, type HttpRequest } from '@/platform/http-core';

export { HttpFailure, isDiskHost };
export type { HttpFailureKind, HttpFetch, HttpReply, HttpRequest } from '@/platform/http-core';

/** No test reaches a network: a request without a fetch of the test's own fails. */
const http = createHttp((url) => Promise.reject(new HttpFailure('network', `no reply set for ${url}`)));

export function httpRequest(url: string, request?: HttpRequest): Promise<HttpReply> {
  return http.request(url, request);
}

export function setHttpFetch(fetch: HttpFetch | null): void {
  http.setFetch(fetch);
}

/** A reply for a test's own fetch. An object becomes JSON. */
export function reply(
  status: number,
  body: unknown = '',
  headers: Record<string, string> = {},
  url = '',
): Awaited<ReturnType<HttpFetch>> {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  return {
    status,
    ok: status >= 200 && status < 300,
    url,
    headers: new Headers(headers),
    arrayBuffer: async () => new TextEncoder().encode(text).buffer,
  };
}
