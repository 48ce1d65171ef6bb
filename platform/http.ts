import { fetch as nativeFetch } from 'expo/fetch';
import { createHttp, type HttpFetch, type HttpRequest, type HttpReply } from './http-core';

export { HttpFailure, type HttpFailureKind, type HttpFetch, type HttpReply, type HttpRequest } from './http-core';

const http = createHttp((url, init) => nativeFetch(url, init));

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
