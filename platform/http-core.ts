/** What tells a failed request apart from another. */
export type HttpFailureKind = 'aborted' | 'timeout' | 'refused' | 'dns' | 'reset' | 'tls' | 'redirect' | 'network';

export class HttpFailure extends Error {
  override readonly name = 'HttpFailure';

  constructor(
    readonly kind: HttpFailureKind,
    message: string,
  ) {
    super(message);
  }
}

export interface HttpRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: string | Uint8Array<ArrayBuffer>;
  signal?: AbortSignal;
  /** "error": a redirect fails the request with the kind "redirect". */
  redirect?: 'follow' | 'error';
  /** Lets an "http:" address pass. Anybody on the way reads such a request, so it must carry no secret. */
  cleartext?: boolean;
  /**
   * For a body that may be hostile: a few KB can unpack to hundreds of MB. The reply then comes with its body, and the
   * request ends as soon as more than so many bytes are unpacked. The caller is to refuse what is longer.
   */
  bodyLimit?: number;
}

/** A reply of any status. The body is fetched once and may be read as often as wanted. */
export interface HttpReply {
  readonly status: number;
  /** The reason that came with the status; empty when the transport does not tell. */
  readonly statusText: string;
  readonly ok: boolean;
  /** The address that answered, after redirects; empty when the transport does not tell. */
  readonly url: string;
  header(name: string): string | null;
  bytes(): Promise<Uint8Array>;
  text(): Promise<string>;
  json(): Promise<unknown>;
}

interface TransportReply {
  status: number;
  statusText?: string;
  ok: boolean;
  url: string;
  headers: { get(name: string): string | null };
  /** Given a limit, it may end the request once it has more bytes than that, and resolve to these. */
  arrayBuffer(limit?: number): Promise<ArrayBuffer>;
}

export type HttpFetch = (
  url: string,
  init: {
    method: string;
    headers: Record<string, string>;
    body?: string | Uint8Array<ArrayBuffer>;
    signal?: AbortSignal;
    redirect: 'follow' | 'error';
  },
) => Promise<TransportReply>;

const KINDS: readonly (readonly [HttpFailureKind, RegExp])[] = [
  ['redirect', /redirect|too many follow-up requests/i],
  // A connection that nobody answers "failed to connect … after 10000ms".
  ['timeout', /time(d)?[ -]?out|ETIMEDOUT|after \d+ ?ms/i],
  ['dns', /unable to resolve host|name not resolved|UnknownHost|ENOTFOUND|EAI_/i],
  ['refused', /refused|failed to connect/i],
  // Before "tls": a filter cuts a handshake by a reset, and the TLS library is the one that tells of it.
  ['reset', /\breset\b|ECONNRESET|broken pipe|EPIPE|connection abort|ECONNABORTED|closed by peer/i],
  ['tls', /ssl|\btls|handshake|certificat|CertPath|chain validation|hostname .*not verified/i],
];

/** A message names the host, and a host may be called "redirector" or "timeout". */
const HOST_NAMES = /\b[a-z\d-]+(\.[a-z\d-]+)+\b/g;

function toFailure(error: unknown, signal: AbortSignal | undefined): HttpFailure {
  if (error instanceof HttpFailure) return error;
  const message = error instanceof Error ? error.message : String(error);
  if (signal?.aborted) return new HttpFailure('aborted', message);
  const words = message.replace(HOST_NAMES, '');
  const kind = KINDS.find(([, pattern]) => pattern.test(words))?.[0] ?? 'network';
  return new HttpFailure(kind, message);
}

/** What the transports' streams have in common. */
export interface BodyStream {
  getReader(): { read(): Promise<{ value?: Uint8Array }>; cancel(): Promise<unknown> };
}

/** Reads a body as it is unpacked, and ends the request once there is more of it than the limit. */
export async function readUntil(limit: number, body: BodyStream | null): Promise<ArrayBuffer> {
  const reader = body?.getReader();
  const parts: Uint8Array[] = [];
  let length = 0;
  while (reader && length <= limit) {
    const { value } = await reader.read();
    if (!value) break;
    parts.push(value);
    length += value.length;
  }
  if (length > limit) void reader?.cancel().catch(() => undefined); // What came of it no longer matters.
  const whole = new Uint8Array(length);
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole.buffer;
}

function toReply(reply: TransportReply, { signal, bodyLimit }: HttpRequest): HttpReply {
  let body: Promise<Uint8Array> | null = null;
  const bytes = () =>
    (body ??= reply.arrayBuffer(bodyLimit).then(
      (buffer) => new Uint8Array(buffer),
      (error: unknown) => Promise.reject(toFailure(error, signal)),
    ));
  const text = async () => new TextDecoder().decode(await bytes());
  return {
    status: reply.status,
    statusText: reply.statusText ?? '',
    ok: reply.ok,
    url: reply.url,
    header: (name) => reply.headers.get(name),
    bytes,
    text,
    json: async (): Promise<unknown> => JSON.parse(await text()),
  };
}

/** Anything unusual in the host does not fit: what the phone's transport makes of it may be another host. */
const PLAIN_ADDRESS = /^http:\/\/([\w.-]+|\[[\da-f:.]+\])(?::\d+)?(?![^/?#])/i;

/** Whether the phone's transport answers for this host, and for any that begins like it, from the phone's own disk. */
export const isDiskHost = (host: string): boolean => host.toLowerCase().startsWith('filesystem.local');

function mayAsk(url: string, cleartext: boolean): boolean {
  if (/^https:/i.test(url)) return true;
  const host = cleartext ? PLAIN_ADDRESS.exec(url)?.[1] : undefined;
  return host !== undefined && !isDiskHost(host);
}

export function createHttp(deviceFetch: HttpFetch) {
  let fetch = deviceFetch;
  return {
    setFetch(next: HttpFetch | null) {
      fetch = next ?? deviceFetch;
    },
    async request(url: string, request: HttpRequest = {}): Promise<HttpReply> {
      const { method = 'GET', headers = {}, redirect = 'follow', signal, body, cleartext = false, bodyLimit } = request;
      if (!mayAsk(url, cleartext)) throw new HttpFailure('network', 'The address is not asked without encryption');
      try {
        const init = { method, headers, redirect, ...(signal && { signal }), ...(body !== undefined && { body }) };
        const reply = toReply(await fetch(url, init), request);
        // The phone's transport takes a body in whether somebody reads it or not.
        if (bodyLimit !== undefined) await reply.bytes();
        return reply;
      } catch (error) {
        throw toFailure(error, signal);
      }
    },
  };
}
