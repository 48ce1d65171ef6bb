/*
 * Passes the app's requests to the service's answer function inside one process and shapes the
 * replies like those of a fetch. A failure arrives as a string and is thrown; a reply with a flow
 * delivers its body only when the caller asks for it. Until then the app's abort stays linked to
 * the service's side.
 */
import type { HttpFetch } from '@/platform/http-core';
import { playedFailure, playedHeaders, type TunnelWay } from '@/platform/http-played';
import { brokenBody, followingRedirects } from './client';
import { encodeReply, pourBody, untilAborted } from './delivery';
import { serviceRequest, type Answer } from './exchange';
import type { World } from './world';

/** The service's side of a request: it sees the app's abort only until the reply has ended. */
function openConnection(appSignal: AbortSignal | undefined) {
  // A controller of its own, so that an abort after `close` no longer reaches the service.
  const connection = new AbortController();
  const abort = () => connection.abort();
  appSignal?.addEventListener('abort', abort);
  return { signal: connection.signal, close: () => appSignal?.removeEventListener('abort', abort) };
}

/** A transport that hands its requests straight to the service, so that both can run on a test's clock. */
export function fetchWithoutSocket(answer: Answer, { setTimer }: World, way: () => TunnelWay | null = () => null) {
  const sendOne: HttpFetch = async (url, { method, body, ...init }) => {
    // A signal that has already aborted fires no further event, so the listener added below would
    // miss it.
    if (init.signal?.aborted) throw new Error('aborted');
    const { signal, close } = openConnection(init.signal);
    const sent = new Headers(playedHeaders(url, init.headers, way()));
    const header = (name: string) => sent.get(name);
    const request = serviceRequest(new URL(url), { method, header, bytes: Buffer.from(body ?? ''), signal });

    const reply = await untilAborted(answer(request), signal);
    // Without a flow the exchange ends here, and the listener goes before a failure is thrown.
    // With one, `arrayBuffer` closes it, whether the pouring succeeds or fails.
    if (typeof reply === 'string' || !reply.flow) close();
    if (typeof reply === 'string') throw playedFailure(reply, request.host);
    const { status, flow } = reply;
    const { headers, bytes } = encodeReply(reply, method);
    const arrayBuffer = async () => {
      if (flow && !(await pourBody(bytes, flow, { setTimer, signal }).finally(close))) throw brokenBody();
      // The copy has a buffer of exactly the body's length; the buffer behind `bytes` could be
      // larger.
      return new Uint8Array(bytes).buffer;
    };
    return { status, ok: status >= 200 && status < 300, url, headers: new Headers(headers), arrayBuffer };
  };
  return followingRedirects(sendOne);
}
