/*
 * Answers the app's HTTP requests from the played service. A request is made around a response;
 * its `start` runs `exchange`, which follows redirects, and stores the result in `receivedBy`,
 * where the response's getters find it. Headers that a phone cannot send and requests that would
 * carry cookies are noted in `problems`.
 */
import { playedFailure, playedHeaders, type TunnelWay } from '@/platform/http-played';
import { encodeReply, untilAborted } from '@/tools/service/delivery';
import { serviceRequest, type Answer } from '@/tools/service/exchange';
import { sleep } from '@/utils/common/clock';
import { EventEmitter } from './event-emitter';
import type { Runtime } from './runtime';

const ROUND_TRIP_MS = 40;
/** Android's HTTP client throws on any other header value. */
const HEADER_VALUE = /^[\t\x20-\x7e]*$/;

interface Init {
  method: string;
  headers: [name: string, value: string][];
  redirect: 'follow' | 'error' | 'manual';
  credentials: 'omit' | 'include';
}

interface Received {
  url: string;
  status: number;
  headers: Record<string, string>;
  bytes: Uint8Array;
}

/** The native half of expo/fetch. It leads every request to the played service; bodies come whole. */
export function fetchModule(runtime: Runtime, service: Answer, way: () => TunnelWay | null) {
  const { realm, answer, copy, clock, problems } = runtime;
  // Filled when `start` succeeds. Until then, and after a failure, the response shows status -1,
  // an empty address and no bytes.
  const receivedBy = new WeakMap<object, Received>();

  async function exchange(url: URL, init: Init, body: Uint8Array | null, signal: AbortSignal): Promise<Received> {
    const { method, redirect } = init;
    runtime.spend('requests', `${method} ${url.host}${url.pathname}`);
    const sent = new Headers(playedHeaders(url.href, Object.fromEntries(init.headers), way()));
    const header = (name: string) => sent.get(name);
    const reply = await service(serviceRequest(url, { method, header, bytes: Buffer.from(body ?? []), signal }));
    // Each hop costs this on the runtime's clock: one redirect that is followed makes 80 ms.
    await sleep(ROUND_TRIP_MS, clock);
    // A text instead of a reply names a failure of the transport.
    if (typeof reply === 'string') throw new Error(playedFailure(reply, url.hostname).message);

    const { headers, bytes } = encodeReply(reply, method);
    const location = reply.status >= 300 && reply.status < 400 && headers['location'];
    if (location && redirect === 'error') throw new Error(playedFailure('redirect', url.hostname).message);
    // A relative address is resolved against the current one. The app's method, headers and body
    // go along unchanged, and the hop is charged as a request of its own. With 'manual' the app
    // gets the redirect itself.
    if (location && redirect === 'follow') return exchange(new URL(location, url), init, body, signal);
    return { url: url.href, status: reply.status, headers, bytes };
  }

  class NativeResponse extends EventEmitter {
    get _rawHeaders() {
      return copy(Object.entries(receivedBy.get(this)?.headers ?? {}));
    }

    get status() {
      return receivedBy.get(this)?.status ?? -1;
    }

    get statusText() {
      return '';
    }

    get url() {
      return receivedBy.get(this)?.url ?? '';
    }

    /** Hands over a body that has come whole. */
    startStreaming(): Promise<Uint8Array> {
      // An array of the app's own realm, since `instanceof` there fails on one from outside; it is
      // a fresh copy at each call.
      return answer(() => null).then(() => new realm.Uint8Array(receivedBy.get(this)?.bytes ?? []));
    }

    arrayBuffer(): Promise<ArrayBuffer> {
      return answer(() => null).then(() => new realm.Uint8Array(receivedBy.get(this)?.bytes ?? []).buffer);
    }
  }

  class NativeRequest extends EventEmitter {
    readonly #connection = new AbortController();

    constructor(private readonly response: NativeResponse) {
      super();
    }

    start(url: string, init: Init, body: Uint8Array | null): Promise<unknown> {
      for (const [name, value] of init.headers) {
        // Only noted: the request still goes out.
        if (!HEADER_VALUE.test(value)) problems.push(`a phone cannot send the header ${name}: ${value}`);
      }
      if (init.credentials !== 'omit') problems.push(`the request to ${url} would carry cookies`);
      const { signal } = this.#connection;
      return answer(async () => {
        // The same signal goes to the service and to `untilAborted`, so `cancel` reaches both.
        receivedBy.set(this.response, await untilAborted(exchange(new URL(url), init, body, signal), signal));
      });
    }

    cancel(): void {
      this.#connection.abort();
    }
  }

  return { NativeResponse, NativeRequest };
}
