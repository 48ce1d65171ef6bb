import type { HttpReply } from '@/platform/http';
import type { HostOutcome } from '@/utils/backend/connect-reachability';
import { isBoEnvelope } from '@/utils/backend/envelope';
import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { classifyFetchFailure, startAttempt, timeOutcome, wasNeverSent, type Attempt } from './attempt';
import { isReading, type Call } from './call';

/** How much later than the one before it each raced origin starts at the latest. */
const INGRESS_RACE_STAGGER_MS = 250;
/** So long the first good headers have the line for their body, and then each origin that begins again beside it. */
const BODY_STAGGER_MS = 3_000;

/** What a request says about an origin, named as in `AnsweringOrigin`. */
export type Lesson = 'answered' | 'guessed' | 'missed' | 'swallowed';

export const lessonOf = (failure: unknown): Lesson => (wasNeverSent(failure) ? 'missed' : 'swallowed');

export interface Answer {
  origin: string;
  reply: HttpReply;
}

interface BuiltInResult {
  answer: Answer | null;
  outcomes: HostOutcome[];
  /** No origin gave an answer of any status, nor the beginning of one. */
  exhausted: boolean;
  /** The last raced origin whose body has not come whole. */
  brokenOff?: string;
  /** Of the last attempt that failed. */
  error: unknown;
}

type Send = (
  origins: readonly string[],
  path: string,
  call: Call,
  learn: (lesson: Lesson, origin: string) => void,
) => Promise<BuiltInResult>;

/** A page with a good status is a stranger's: the service has none. */
export const isGood = (reply: HttpReply) =>
  reply.status === 304 || (reply.ok && !/^text\/html\b/i.test(reply.header('content-type') ?? ''));

/** Asks one origin after the other; the first answer of any status ends it. */
export const tryInOrder: Send = async (origins, path, { request, timeoutMs }, learn) => {
  const places = readNativeRuntimeConfig().f;
  const outcomes: HostOutcome[] = [];
  let error: unknown = null;
  for (const origin of origins) {
    const outcomeNow = timeOutcome(places.indexOf(origin));
    try {
      const reply = await startAttempt(origin + path, request, timeoutMs).reply;
      outcomes.push(outcomeNow('ok'));
      return { answer: { origin, reply }, outcomes, exhausted: false, error: null };
    } catch (failure) {
      outcomes.push(outcomeNow(classifyFetchFailure(failure)));
      error = failure;
      if (request.signal?.aborted) return { answer: null, outcomes, exhausted: false, error };
      learn(lessonOf(failure), origin);
    }
  }
  return { answer: null, outcomes, exhausted: true, error };
};

/**
 * Starts the origins one shortly after the other. The first good answer wins once its body is whole, as a filter may let
 * the headers through and stall what follows. So does the service's own refusal of a token, or of what a connect has to
 * read: it is the same at each origin, and the member had better hear it before a swallowed one has run out of time.
 */
export const race: Send = (origins, path, { request, timeoutMs, memberTicketRetry }, learn) =>
  new Promise((resolve) => {
    const { signal } = request;
    const attempts = new Map<string, Attempt>();
    const ended = new Set<string>();
    const refusals = new Map<string, Answer>();
    const outcomes: HostOutcome[] = [];
    let error: unknown = null;
    let isBodyComing = false;
    let brokenOff: string | undefined;

    /** Nothing runs on but the answer that is handed on: its body may still be coming. */
    const finish = (answer: Answer | null) => {
      clearInterval(timer);
      signal?.removeEventListener('abort', stop);
      attempts.forEach((attempt, other) => other !== answer?.origin && attempt.abort());
      attempts.clear();
      resolve({ answer, outcomes, exhausted: !answer && !brokenOff && !signal?.aborted, brokenOff, error });
    };

    const win = (answer: Answer) => {
      learn(isReading(request) ? 'answered' : 'guessed', answer.origin);
      finish(answer);
    };

    const stop = () => {
      error = null;
      finish(null);
    };

    const startNext = () => {
      const next = origins.find((origin) => !attempts.has(origin));
      if (next !== undefined) return void ask(next);
      if (ended.size < origins.length) return;
      const [first = null] = origins.flatMap((origin) => refusals.get(origin) ?? []);
      finish(first);
    };

    /** The first body has the line for itself for a while. Then the others begin again beside it. */
    const makeRoom = (origin: string) => {
      if (isBodyComing) return;
      isBodyComing = true;
      for (const [other, attempt] of attempts) {
        if (other === origin || ended.has(other)) continue;
        attempts.delete(other);
        attempt.abort();
      }
      clearInterval(timer);
      timer = setInterval(startNext, BODY_STAGGER_MS);
    };

    const ask = async (origin: string) => {
      const outcomeNow = timeOutcome(origins.indexOf(origin));
      const attempt = startAttempt(origin + path, request, timeoutMs);
      attempts.set(origin, attempt);
      const isOver = () => attempts.get(origin) !== attempt;
      let hasBegun = false;
      try {
        const reply = await attempt.reply;
        if (isOver()) return;
        const outcome = outcomeNow('ok');
        // What does more than read is not sent again once it has arrived.
        if (isGood(reply) && isReading(request)) {
          hasBegun = true;
          learn('guessed', origin);
          makeRoom(origin);
          await reply.bytes();
          if (isOver()) return;
        }
        outcomes.push(outcome);
        if (isGood(reply)) return win({ origin, reply });
        // Its time runs on while the others are tried, so the body is fetched now.
        const body = reply.text().catch(() => '');
        if (reply.status === 401 || (memberTicketRetry && reply.status < 500)) {
          // Only its body tells the service from a stranger. The next origin need not wait for that.
          startNext();
          const text = await body;
          if (isOver()) return;
          if (isBoEnvelope(text)) return win({ origin, reply });
        }
        refusals.set(origin, { origin, reply });
      } catch (failure) {
        if (isOver()) return;
        const outcome = classifyFetchFailure(failure);
        outcomes.push(outcomeNow(outcome));
        error = failure;
        if (hasBegun) {
          brokenOff = origin;
          // What runs out of time may be a long list on a slow line.
          learn(outcome === 'timeout' ? 'missed' : 'swallowed', origin);
        }
      }
      ended.add(origin);
      startNext();
    };

    let timer = setInterval(startNext, INGRESS_RACE_STAGGER_MS);
    signal?.addEventListener('abort', stop);
    if (signal?.aborted) stop();
    else startNext();
  });
