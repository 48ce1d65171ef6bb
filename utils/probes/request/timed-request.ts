import { HttpFailure, httpRequest, type HttpFailureKind, type HttpReply, type HttpRequest } from '@/platform/http';
import { errorMessage } from '@/utils/common/check';
import { systemClock, type Clock } from '@/utils/common/clock';
import { isTunnelShut } from '@/utils/probes/engine-state';
import { isSignalOfTunnel } from '@/utils/probes/scope/scope';

interface TimedRequestOptions extends HttpRequest {
  /** For head and body together, unless the reader restarts the timer. */
  timeoutMs: number;
  clock?: Clock;
}

interface BodyTimer {
  /** Gives the body a time of its own, counted from now. */
  restart(timeoutMs: number): void;
}

/** What is known of a reply before its body. */
export type ReplyHead = Pick<HttpReply, 'status' | 'ok' | 'url' | 'header'>;

/** "unreadable": the body came, but the reader threw, as it does over JSON that is none. */
export type RequestFailureKind = HttpFailureKind | 'unreadable';

export interface RequestSuccess<Value> {
  failed: false;
  value: Value;
  head: ReplyHead;
  /** From the start until status and headers were there. */
  headMs: number;
  elapsedMs: number;
}

interface Failure {
  failed: true;
  kind: RequestFailureKind;
  /** The request's own timer ended it. A "timeout" without this is the transport's. */
  timedOut: boolean;
  /** For logs only: a failure is told by its kind. */
  message: string;
  elapsedMs: number;
}

type Progress = { phase: 'head'; head: null; headMs: null } | { phase: 'body'; head: ReplyHead; headMs: number };

export type RequestFailure = Failure & Progress;
export type RequestOutcome<Value> = RequestSuccess<Value> | RequestFailure;

/** A request that goes with its tunnel reads as one that ran out of time. */
export const isCutShort = (kind: RequestFailureKind) => kind === 'timeout' || kind === 'aborted';

const kindOf = (error: unknown): RequestFailureKind => (error instanceof HttpFailure ? error.kind : 'unreadable');

/** What a request ends with that would have left past its tunnel. */
const NOT_SENT: RequestFailure = Object.freeze({
  failed: true,
  kind: 'aborted',
  timedOut: false,
  message: 'aborted',
  elapsedMs: 0,
  phase: 'head',
  head: null,
  headMs: null,
});

let question: Promise<boolean> | null = null;

/** One answer does for a whole burst of requests. */
function isTunnelShutForAll(): Promise<boolean> {
  question ??= isTunnelShut().finally(() => (question = null));
  return question;
}

/**
 * Sends one request of a probe. `read` gets a reply of any status and takes from it what it wants.
 * With the signal of a probe scope it is meant for the tunnel, and never leaves while there is none.
 * The outcome never rejects, and it comes at the time-out or the abort even when the transport
 * hangs on. Nothing outlives it: no timer, and no download of a body that was left unread.
 */
export async function timedRequest<Value>(
  url: string,
  options: TimedRequestOptions,
  read: (reply: HttpReply, timer: BodyTimer) => Value | Promise<Value>,
): Promise<RequestOutcome<Value>> {
  if (isSignalOfTunnel(options.signal) && (await isTunnelShutForAll())) return NOT_SENT;
  return send(url, options, read);
}

function send<Value>(
  url: string,
  { timeoutMs, clock = systemClock, signal, ...request }: TimedRequestOptions,
  read: (reply: HttpReply, timer: BodyTimer) => Value | Promise<Value>,
): Promise<RequestOutcome<Value>> {
  return new Promise((resolve) => {
    const transfer = new AbortController();
    const startedAt = clock.now();
    const elapsed = () => clock.now() - startedAt;
    let progress: Progress = { phase: 'head', head: null, headMs: null };
    let timer = arm(timeoutMs);

    function arm(ms: number) {
      return clock.setTimer(() => fail('timeout', `timeout after ${ms}ms`, true), ms);
    }

    function restart(ms: number): void {
      clock.clearTimer(timer);
      if (!transfer.signal.aborted) timer = arm(ms);
    }

    function end(outcome: RequestOutcome<Value>): void {
      clock.clearTimer(timer);
      signal?.removeEventListener('abort', giveUp);
      transfer.abort();
      resolve(outcome);
    }

    function fail(kind: RequestFailureKind, message: string, timedOut = false): void {
      end({ failed: true, kind, timedOut, message, elapsedMs: elapsed(), ...progress });
    }

    function giveUp(): void {
      fail('aborted', 'aborted');
    }

    async function exchange(): Promise<void> {
      const reply = await httpRequest(url, { ...request, signal: transfer.signal });
      if (transfer.signal.aborted) return;
      const { status, ok, header } = reply;
      const arrived = { head: { status, ok, url: reply.url, header }, headMs: elapsed() };
      progress = { phase: 'body', ...arrived };
      const value = await read(reply, { restart });
      end({ failed: false, value, ...arrived, elapsedMs: elapsed() });
    }

    if (signal?.aborted) return giveUp();
    signal?.addEventListener('abort', giveUp);
    exchange().catch((error: unknown) => fail(kindOf(error), errorMessage(error)));
  });
}
