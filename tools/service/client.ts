import { request as open, type IncomingMessage } from 'node:http';
import { HttpFailure, type HttpFetch } from '@/platform/http-core';
import { FAULT_HEADER, playedFailure, playedHeaders, type TunnelWay } from '@/platform/http-played';
import type { LocalService } from './index';

const MOST_REDIRECTS = 20;

/** As the phone's transport tells it, which does not learn why. */
export const brokenBody = () => new HttpFailure('network', 'the connection broke off inside the body');

/** Makes a whole transport of one that sends single requests. */
export function followingRedirects(sendOne: HttpFetch): HttpFetch {
  return async (url, init) => {
    let address = new URL(url);
    let sent = init;
    for (let hop = 0; hop <= MOST_REDIRECTS; hop += 1) {
      const reply = await sendOne(address.href, sent);
      const location = reply.status >= 300 && reply.status < 400 ? reply.headers.get('location') : null;
      if (!location) return reply;
      await reply.arrayBuffer();
      if (init.redirect === 'error') break;
      address = new URL(location.replace(/^\/@host\//, 'https://'), address);
      if (reply.status === 303) sent = { ...sent, method: 'GET', body: undefined };
    }
    throw playedFailure('redirect', address.hostname);
  };
}

function send(address: string, { method, headers, body, signal }: Parameters<HttpFetch>[1]): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    // A connection of its own: one that is aborted or reset takes no other request with it.
    const request = open(address, { method, headers, agent: false }, resolve).on('error', reject);
    const abort = () => {
      request.destroy();
      reject(new Error('aborted'));
    };
    signal?.addEventListener('abort', abort, { once: true });
    request.end(body);
    if (signal?.aborted) abort();
  });
}

async function readWhole(message: IncomingMessage, signal: AbortSignal | undefined): Promise<ArrayBuffer> {
  const parts: Uint8Array[] = [];
  try {
    for await (const part of message) parts.push(part as Uint8Array);
  } catch (error) {
    throw signal?.aborted ? error : brokenBody();
  }
  return new Uint8Array(Buffer.concat(parts)).buffer;
}

/** A transport for tests under Node.js: what it is asked for, whatever the host, comes from the service. */
export function fetchFrom(service: LocalService, way: () => TunnelWay | null = () => null): HttpFetch {
  return followingRedirects(async (url, init) => {
    const message = await send(service.url(url), { ...init, headers: playedHeaders(url, init.headers, way()) });
    const header = (name: string) => [message.headers[name.toLowerCase()]].flat()[0] ?? null;
    const fault = header(FAULT_HEADER);
    if (fault) throw playedFailure(fault, new URL(url).hostname);

    const status = message.statusCode ?? 0;
    return {
      status,
      statusText: message.statusMessage ?? '',
      ok: status >= 200 && status < 300,
      url,
      headers: { get: header },
      arrayBuffer: () => readWhole(message, init.signal),
    };
  });
}
