import { fetch as nativeFetch } from 'expo/fetch';
import { createHttp, readUntil, type BodyStream, type HttpFetch, type HttpRequest, type HttpReply } from './http-core';

export { HttpFailure, isDiskHost, type HttpFailureKind, type HttpReply, type HttpRequest } from './http-core';

/**
 * The phone's transport hands over what it has when a body breaks off or is aborted, as
 * if that were all of it; a read that begins after an abort may never end.
 */
async function readWhole(
  reply: { arrayBuffer(): Promise<ArrayBuffer>; readonly body: BodyStream | null },
  promisedBytes: number,
  signal: AbortSignal | undefined,
  limit = Infinity,
): Promise<ArrayBuffer> {
  const read = () => (limit === Infinity ? reply.arrayBuffer() : readUntil(limit, reply.body));
  const body = signal?.aborted ? null : await read();
  if (!body || signal?.aborted) throw new Error('aborted while the body came in');
  if (body.byteLength < Math.min(promisedBytes, limit)) throw new Error('the connection broke off inside the body');
  return body;
}

/**
 * The phone's transport keeps replies on disk. It would answer with a mirror's old origins for days,
 * and leave a member's account readable after the sign-out. A caller's own value stands.
 */
function uncached(headers: Record<string, string>): Record<string, string> {
  const hasOwn = Object.keys(headers).some((name) => name.toLowerCase() === 'cache-control');
  return hasOwn ? headers : { ...headers, 'Cache-Control': 'no-store' };
}

const http = createHttp(async (url, init) => {
  // Cookies would tie the member's own address to the tunnel's exit, and outlive his sign-out.
  const reply = await nativeFetch(url, { ...init, headers: uncached(init.headers), credentials: 'omit' });
  const { status, statusText, ok, headers } = reply;
  const hasBody = init.method !== 'HEAD' && status !== 304;
  const promisedBytes = hasBody ? Number(headers.get('content-length')) : 0;
  return {
    status,
    statusText,
    ok,
    url: reply.url,
    headers,
    arrayBuffer: (limit) => readWhole(reply, promisedBytes, init.signal, limit),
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
