import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { asRecord, parseJson } from '@/utils/common/check';
import type { Reply, ServiceRequest } from './exchange';
import type { TransportFault } from './faults';

const EXPOSED_HEADERS = 'x-manifest-schema-version, retry-after, x-transport-fault, date, content-length';
const LOOPBACK_PAGE = /^https?:\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;

/** Answers for the whole outside world, or tells why no answer would come back from it. */
export type Answer = (request: ServiceRequest) => Promise<Reply | TransportFault>;

async function readRequest(message: IncomingMessage): Promise<ServiceRequest | null> {
  const url = new URL(message.url ?? '/', 'http://service');
  const address = /^\/@host\/([^/]+)(\/.*)?$/.exec(url.pathname);
  if (!address) return null;
  const [, authority = '', path = '/'] = address;
  const parts: Buffer[] = [];
  for await (const part of message) parts.push(part as Buffer);
  const bytes = Buffer.concat(parts);
  return {
    method: message.method ?? 'GET',
    host: decodeURIComponent(authority).replace(/:\d+$/, '').toLowerCase(),
    path,
    query: url.searchParams,
    params: {},
    header: (name) => [message.headers[name.toLowerCase()]].flat()[0] ?? null,
    bytes,
    body: asRecord(parseJson(bytes.toString())) ?? {},
  };
}

function send(response: ServerResponse, { status, headers = {}, body = '' }: Reply): void {
  const isText = typeof body === 'string';
  response.writeHead(status, { 'content-type': isText ? 'text/plain; charset=utf-8' : 'application/json', ...headers });
  response.end(isText ? body : JSON.stringify(body));
}

/** Pages on this machine may read the replies; all others are turned away. */
function admitPage(message: IncomingMessage, response: ServerResponse): boolean {
  const { origin } = message.headers;
  if (!origin) return true;
  if (!LOOPBACK_PAGE.test(origin)) return false;
  response.setHeader('access-control-allow-origin', origin);
  response.setHeader('access-control-expose-headers', EXPOSED_HEADERS);
  response.setHeader('vary', 'origin');
  if (message.method === 'OPTIONS') {
    response.setHeader('access-control-allow-methods', 'GET, HEAD, POST, PUT, DELETE');
    response.setHeader('access-control-allow-headers', message.headers['access-control-request-headers'] ?? '');
    response.setHeader('access-control-max-age', '7200');
  }
  return true;
}

/** Listens on the loopback address only. */
export async function listen(port: number, answer: Answer) {
  async function handle(message: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!admitPage(message, response)) return send(response, { status: 403 });
    if (message.method === 'OPTIONS') return send(response, { status: 204 });
    const request = await readRequest(message);
    if (!request) return send(response, { status: 404, body: 'Ask for /@host/<host>/<path>.' });
    const reply = await answer(request);
    if (reply === 'drop') return void message.socket.destroy();
    send(response, typeof reply === 'string' ? { status: 502, headers: { 'x-transport-fault': reply } } : reply);
  }

  const server = createServer((message, response) => {
    handle(message, response).catch((error: unknown) => {
      if (response.destroyed) return; // The app gave the request up.
      console.error(error);
      if (!response.headersSent) send(response, { status: 500 });
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}
