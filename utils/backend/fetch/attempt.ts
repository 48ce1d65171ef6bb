import { HttpFailure, httpRequest, type HttpFailureKind, type HttpReply, type HttpRequest } from '@/platform/http';
import type { HostOutcome } from '@/utils/backend/connect-reachability';
import { startDeadline } from '@/utils/common/deadline';

export interface Attempt {
  /** Rejects with an `HttpFailure`. */
  readonly reply: Promise<HttpReply>;
  abort(): void;
}

/**
 * Sends one request under a time of its own. The time goes on until the body has been
 * read: a filtered network may let the headers through and stall what follows.
 */
export function startAttempt(url: string, request: HttpRequest, timeoutMs: number): Attempt {
  const deadline = startDeadline(timeoutMs, request.signal);
  const named = (error: unknown): never => {
    throw deadline.timedOut ? new HttpFailure('timeout', 'Backend request timed out') : error;
  };
  const untilRead = <T>(read: () => Promise<T>) => () => read().catch(named).finally(deadline.end);
  const send = async (): Promise<HttpReply> => {
    try {
      const reply = await httpRequest(url, { ...request, signal: deadline.signal });
      const { bytes, text, json } = reply;
      return { ...reply, bytes: untilRead(bytes), text: untilRead(text), json: untilRead(json) };
    } catch (error) {
      deadline.end();
      return named(error);
    }
  };
  return { reply: send(), abort: deadline.cancel };
}

const OUTCOMES: Partial<Record<HttpFailureKind, HostOutcome['outcome']>> = {
  aborted: 'timeout',
  timeout: 'timeout',
  refused: 'refused',
  dns: 'dns_fail',
};

export function classifyFetchFailure(error: unknown): HostOutcome['outcome'] {
  return (error instanceof HttpFailure && OUTCOMES[error.kind]) || 'error';
}

/** These end a request before its first byte. A reset, a TLS error or a time-out may come after the last. */
const BEFORE_SENDING: readonly HttpFailureKind[] = ['dns', 'refused'];

export function wasNeverSent(error: unknown): boolean {
  return error instanceof HttpFailure && BEFORE_SENDING.includes(error.kind);
}

/** Starts the clock of one attempt; the result says how it ended and how long it took. */
export function timeOutcome(host_idx: number): (outcome: HostOutcome['outcome']) => HostOutcome {
  const startedAt = Date.now();
  return (outcome) => ({ host_idx, outcome, rtt_ms: Date.now() - startedAt });
}

export const ALL_ORIGINS_FAILED = 'All fallback API requests failed';

export function abortedRequest(): HttpFailure {
  return new HttpFailure('aborted', 'Backend request aborted');
}
