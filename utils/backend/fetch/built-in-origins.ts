import type { HttpReply } from '@/platform/http';
import type { HostOutcome } from '@/utils/backend/connect-reachability';
import { isBoEnvelope } from '@/utils/backend/envelope';
import { classifyFetchFailure, startAttempt, timeOutcome, type Attempt } from './attempt';
import type { Call } from './call';

/** How much later than the one before it each raced origin starts at the latest. */
const INGRESS_RACE_STAGGER_MS = 250;

export interface BuiltInResult {
  reply: HttpReply | null;
  /** The origin that the service has answered over. */
  winner?: string;
  outcomes: HostOutcome[];
  /** No origin gave an answer of any status. */
  exhausted: boolean;
  /** Of the last attempt that failed. */
  error: unknown;
}

type Send = (origins: readonly string[], path: string, call: Call) => Promise<BuiltInResult>;

export const wins = (reply: HttpReply) => reply.ok || reply.status === 304;

/** Asks one origin after the other; the first answer of any status ends it. */
export const tryInOrder: Send = async (origins, path, { request, timeoutMs }) => {
  const outcomes: HostOutcome[] = [];
  let error: unknown = null;
  for (const [host_idx, origin] of origins.entries()) {
    const outcomeNow = timeOutcome(host_idx);
    try {
      const reply = await startAttempt(origin + path, request, timeoutMs).reply;
      outcomes.push(outcomeNow('ok'));
      return { reply, winner: wins(reply) ? origin : undefined, outcomes, exhausted: false, error: null };
    } catch (failure) {
      outcomes.push(outcomeNow(classifyFetchFailure(failure)));
      error = failure;
      if (request.signal?.aborted) return { reply: null, outcomes, exhausted: false, error };
    }
  }
  return { reply: null, outcomes, exhausted: true, error };
};

/**
 * Starts the origins one shortly after the other; the first good answer wins and ends the rest. So does the service's own
 * refusal of a token, or of what a connect has to read: it is the same at each origin, and the member had better hear it
 * before a swallowed one has run out of time.
 */
export const race: Send = (origins, path, { request, timeoutMs, memberTicketRetry }) =>
  new Promise((resolve) => {
    const waiting = new Set(origins.keys());
    const attempts: (Attempt | undefined)[] = [];
    const refusals: (HttpReply | undefined)[] = [];
    const outcomes: HostOutcome[] = [];
    let error: unknown = null;
    let failed = 0;
    let over = false;

    /** Every attempt ends here but the one whose answer is handed on: its body is still to be read. */
    const finish = (chosen: number, reply: HttpReply | null, winner?: string) => {
      over = true;
      timers.forEach(clearTimeout);
      attempts.forEach((attempt, at) => at !== chosen && attempt?.abort());
      resolve({ reply, winner, outcomes, exhausted: !reply && !request.signal?.aborted, error });
    };

    const finishWithoutWinner = () => {
      const chosen = request.signal?.aborted ? -1 : refusals.findIndex(Boolean);
      finish(chosen, refusals[chosen] ?? null);
    };

    const fail = (at: number) => {
      failed += 1;
      if (failed === origins.length) finishWithoutWinner();
      else start(at + 1);
    };

    const start = (at: number) => {
      if (over || !waiting.delete(at)) return;
      if (request.signal?.aborted) return fail(at);
      const outcomeNow = timeOutcome(at);
      const attempt = startAttempt(`${origins[at]}${path}`, request, timeoutMs);
      attempts[at] = attempt;
      attempt.reply.then(
        (reply) => {
          if (over) return;
          outcomes.push(outcomeNow('ok'));
          if (wins(reply)) return finish(at, reply, origins[at]);
          refusals[at] = reply;
          // Its time runs on while the others are tried, so the body is fetched now.
          const body = reply.text().catch(() => '');
          const mayBeFinal = reply.status === 401 || (memberTicketRetry && reply.status < 500);
          if (!mayBeFinal) return fail(at);
          // Only its body tells the service from a stranger. The next origin need not wait for that.
          start(at + 1);
          void body.then((text) => {
            if (over) return;
            if (isBoEnvelope(text)) finish(at, reply, origins[at]);
            else fail(at);
          });
        },
        (failure: unknown) => {
          if (over) return;
          outcomes.push(outcomeNow(classifyFetchFailure(failure)));
          error = failure;
          fail(at);
        },
      );
    };

    const timers = origins.map((_, at) => setTimeout(() => start(at), at * INGRESS_RACE_STAGGER_MS));
    if (origins.length === 0) finishWithoutWinner();
    else start(0);
  });
