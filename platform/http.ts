import { fetch as nativeFetch } from 'expo/fetch';
import { createHttp, type HttpFetch, type HttpRequest, type HttpReply } from './http-core';

export { HttpFailure, type HttpFailureKind, type HttpFetch, type HttpReply, type HttpRequest } from './http-core';

/**
 * The phone's transport hands over what it has when a body breaks off or is aborted, as
 * if that were all of it.
 */
function refuseTorn(body: ArrayBuffer, promised: string | null, isAborted: boolean): ArrayBuffer {
  if (isAborted) throw new Error('aborted while the body came in');
  if (body.byteLength < Number(promised)) throw new Error('the connection broke off inside the body');
  return body;
}

const http = createHttp(async (url, init) => {
  const reply = await nativeFetch(url, init);
  const { status, statusText, ok, headers } = reply;
  const hasBody = init.method !== 'HEAD' && status !== 304;
  const promised = hasBody ? headers.get('content-length') : null;
  return {
    status,
    statusText,
    ok,
    url: reply.url,
    headers,
    arrayBuffer: async () => refuseTorn(await reply.arrayBuffer(), promised, init.signal?.aborted === true),
  };
});

/**
 * Sends one request. It resolves as soon as status and headers are there, whatever
 * the status is; only transport failures reject, with an `HttpFailure`.
 */
export function httpRequest(url: string, request?: HttpRequest): Promise<HttpReply> {
  return http.request(url, request);
}

/** Puts another transport under every request of the app; null brings the device's own back. */
export function setHttpFetch(fetch: HttpFetch | null): void {
  http.setFetch(fetch);
}
