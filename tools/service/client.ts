import { request as open, type IncomingMessage } from 'node:http';
import { HttpFailure, type HttpFailureKind, type HttpFetch } from '@/platform/http-core';
import type { LocalService } from './index';

const PLAYED_ADDRESS = /^\/@host\/([^/]+)(.*)$/;

function send(address: string, { method, headers, body, signal }: Parameters<HttpFetch>[1]): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const request = open(address, { method, headers }, resolve).on('error', reject);
    const abort = () => {
      request.destroy();
      reject(new Error('aborted'));
    };
    signal?.addEventListener('abort', abort, { once: true });
    request.end(body);
    if (signal?.aborted) abort();
  });
}

/** A transport for tests under Node.js: what it is asked for, whatever the host, comes from the service. */
export function fetchFrom(service: LocalService): HttpFetch {
  return async function fetch(url, init) {
    const message = await send(service.url(url), init);
    const header = (name: string) => [message.headers[name.toLowerCase()]].flat()[0] ?? null;
    const fault = header('x-transport-fault');
    if (fault) throw new HttpFailure(fault as HttpFailureKind, `${url}: ${fault}`);

    const status = message.statusCode ?? 0;
    const location = status >= 300 && status < 400 ? header('location') : null;
    if (location && init.redirect === 'error') throw new HttpFailure('redirect', `${url} answered with a redirect`);
    if (location) {
      const { pathname, search } = new URL(location, service.origin);
      const [, host, path] = PLAYED_ADDRESS.exec(pathname + search) ?? [];
      return fetch(host ? `https://${host}${path}` : new URL(location, url).href, init);
    }
    return {
      status,
      statusText: message.statusMessage ?? '',
      ok: status >= 200 && status < 300,
      url,
      headers: { get: header },
      async arrayBuffer() {
        const parts: Uint8Array[] = [];
        for await (const part of message) parts.push(part as Uint8Array);
        return Uint8Array.from(Buffer.concat(parts)).buffer;
      },
    };
  };
}
