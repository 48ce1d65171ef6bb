import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { FAULT_HEADER } from '@/platform/http-played';
import { parseUrl } from '@/utils/common/check';
import { encodeReply, pourBody } from './delivery';
import { playedPath, serviceRequest, type Answer, type Reply } from './exchange';

const LOOPBACK_PAGE = /^https?:\/\/(([a-z\d.-]+\.)?localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/;

async function readBytes(message: IncomingMessage): Promise<Buffer> {
  const parts: Buffer[] = [];
  for await (const part of message) parts.push(part as Buffer);
  return Buffer.concat(parts);
}

function writeHead(response: ServerResponse, reply: Reply): Uint8Array {
  const { headers, bytes } = encodeReply(reply, response.req.method ?? 'GET');
  // Scripts of another origin can read just a few headers unless the rest are listed. Node adds
  // `date` by itself, so it is not among `headers`.
  const exposed = ['date', ...Object.keys(headers)].join(', ');
  response.writeHead(reply.status, { ...headers, 'access-control-expose-headers': exposed });
  return bytes;
}

function send(response: ServerResponse, reply: Reply): void {
  response.end(writeHead(response, reply));
}

/** A browser would follow a redirect out of this machine. */
function keptOnThisMachine(reply: Reply, asked: URL): Reply {
  const location = reply.headers?.['location'];
  if (!location) return reply;
  // Resolving against the asked address makes relative locations work too.
  return { ...reply, headers: { ...reply.headers, location: playedPath(new URL(location, asked).href) } };
}

/** Pages on this machine may read the replies; all others are turned away. */
function admitPage(message: IncomingMessage, response: ServerResponse): boolean {
  const { origin } = message.headers;
  if (!origin) return true;
  if (!LOOPBACK_PAGE.test(origin)) return false;
  // Set before any reply exists, these headers are merged into whatever `writeHead` sends later,
  // including error replies.
  response.setHeader('access-control-allow-origin', origin);
  response.setHeader('vary', 'origin');
  if (message.method === 'OPTIONS') {
    response.setHeader('access-control-allow-methods', 'GET, HEAD, POST, PUT, DELETE');
    response.setHeader('access-control-allow-headers', message.headers['access-control-request-headers'] ?? '');
    response.setHeader('access-control-max-age', '7200');
  }
  return true;
}

async function serve(asked: URL, response: ServerResponse, answer: Answer): Promise<void> {
  const { method = 'GET', headers, socket } = response.req;
  const connection = new AbortController();
  const { signal } = connection;
  // `close` also fires after a normal end, so only an unfinished response counts as given up.
  const noteAbort = () => void (response.writableFinished || connection.abort());
  response.on('close', noteAbort);
  const cut = (how: 'destroy' | 'resetAndDestroy') => {
    // Without this, the server's own cut would be noted as an abort by the client.
    response.off('close', noteAbort);
    socket[how]();
  };

  // Node may give a repeated header as an array; the first value is taken, and an absent header
  // gives null.
  const header = (name: string) => [headers[name.toLowerCase()]].flat()[0] ?? null;
  const reply = await answer(serviceRequest(asked, { method, header, bytes: await readBytes(response.req), signal }));
  if (signal.aborted) return;
  if (reply === 'drop') return cut('destroy');
  // A page is never told why a connection ended, so it gets even a reset by name.
  if (reply === 'reset' && !headers.origin) return cut('resetAndDestroy');
  if (typeof reply === 'string') return send(response, { status: 502, headers: { [FAULT_HEADER]: reply } });
  if (!reply.flow) return send(response, keptOnThisMachine(reply, asked));

  const bytes = writeHead(response, keptOnThisMachine(reply, asked));
  // Node would otherwise hold the head back until the first piece of the body.
  response.flushHeaders();
  // A failed write calls back with its error, which resolves the promise as well, so this never
  // rejects.
  const write = (piece: Uint8Array) => new Promise((written) => response.write(piece, written));
  if (await pourBody(bytes, reply.flow, { signal, setTimer: setTimeout, write })) response.end();
  else cut('destroy');
}

/** Listens on the loopback address only. */
export async function listen(port: number, answer: Answer) {
  async function handle(message: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!admitPage(message, response)) return send(response, { status: 403 });
    if (message.method === 'OPTIONS') return send(response, { status: 204 });
    const [, address] = /^\/@host\/(.+)$/.exec(message.url ?? '') ?? [];
    const asked = address ? parseUrl(`https://${address}`) : null;
    if (!asked) return send(response, { status: 404, body: 'Ask for /@host/<host>/<path>.' });
    await serve(asked, response, answer);
  }

  const server = createServer((message, response) => {
    handle(message, response).catch((error: unknown) => {
      if (response.destroyed) return; // The app gave the request up.
      console.error(error);
      // Once the head is out, the status can no longer be changed.
      if (!response.headersSent) send(response, { status: 500 });
    });
  });
  await new Promise<void>((resolve, reject) => {
    // A port in use arrives as an `error` event, not as an exception from `listen`.
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        // `close` waits for open connections, so these are ended by force. Closing first means
        // that no new one can slip in between.
        server.closeAllConnections();
      }),
  };
}
