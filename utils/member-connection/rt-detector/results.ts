import { asFiniteNumber } from '@/utils/common/check';
import { MEMBER_RT_BUSY_STOP_S, type ClueBackoff, type FailureStreak } from './backoff';
import { takeNode } from './connection';
import type { Context } from './context';
import type { Cycles } from './cycles';
import type { AnsweredFetch, FetchSlot } from './fetch-slot';
import { formatMemberRtSeconds, markerCode } from './markers';
import type { Red } from './red';
import type { MemberRtFetchResult, MemberRtFields } from './types';

/** A fetch for any other cause than "a" was made on a clue: it is never repeated and never lights red. */
type Answer = MemberRtFetchResult & AnsweredFetch;

interface Parts {
  cycles: Cycles;
  streak: FailureStreak;
  clueBackoff: ClueBackoff;
  red: Red;
  slot: FetchSlot;
  engineRebuilt(): void;
}

/** Acts on the owner's answer to a fetch. */
export function createResultHandler(context: Context, parts: Parts) {
  const { cycles, streak, clueBackoff, red, slot, engineRebuilt } = parts;

  function report(stage: string, answer: Answer, fields: MemberRtFields, code?: string): void {
    const { cause, host = 'builtin', ms = 0, late } = answer;
    context.markers.send(stage, { cause, ...fields, host, ms, late, code });
  }

  function reportRetry(answer: Answer, next: number | string): void {
    const { result, http, code } = answer;
    const fields = { why: result, next, http: String(asFiniteNumber(http) ?? '-') };
    report('retry', answer, fields, result === 'other' ? markerCode(code ?? result) : undefined);
  }

  function onNewTicket(answer: Answer): void {
    const { id, cause, result } = answer;
    streak.end();
    clueBackoff.reset();
    cycles.noteNewTicket(id, cause);
    report('ok', answer, { result });
    context.act({ action: 'apply-ticket', id });
    if (result === 'switched') takeNode(context.connection, answer);
    engineRebuilt();
  }

  function onSameTicket(answer: Answer): void {
    streak.end();
    const next = clueBackoff.advance();
    if (answer.cause !== 'a') report('ok', answer, { result: 'same', next });
    else if (cycles.noteSameTicket()) report('ok', answer, { result: 'same' });
    else red.light('same');
  }

  function onRefusal(answer: Answer): void {
    streak.end();
    cycles.noteRefusal();
    if (answer.cause !== 'a') clueBackoff.advance();
    report('fail', answer, { why: answer.result });
  }

  function onPassingFailure(answer: Answer): void {
    if (answer.cause !== 'a') return reportRetry(answer, clueBackoff.advance());
    const failingSeconds = streak.noteFailure();
    if (failingSeconds > MEMBER_RT_BUSY_STOP_S) {
      report('stop', answer, { tries: streak.tries(), dur: formatMemberRtSeconds(failingSeconds) });
      red.light('fetch');
      return streak.end();
    }
    const delaySeconds = streak.takeDelaySeconds(answer.result === 'retry-later' ? answer.retryAfter : undefined);
    reportRetry(answer, formatMemberRtSeconds(delaySeconds));
    slot.retryIn(delaySeconds * 1000);
  }

  return function onFetchResult(given: MemberRtFetchResult): void {
    const fetch = slot.takeAnswer(given.id);
    if (!fetch) return;
    const answer = { ...given, ...fetch };
    const { result, late, code, until } = answer;
    if (result === 'busy' || result === 'cancelled') {
      return slot.callOff(result === 'busy' ? 'busy' : 'teardown', { late, code: markerCode(code) });
    }
    context.setAwaitingFirst(false);
    switch (result) {
      case 'throttled':
        return slot.retryAfterThrottle(asFiniteNumber(until) ?? context.clock.now());
      case 'new':
      case 'switched':
        return onNewTicket(answer);
      case 'same':
        return onSameTicket(answer);
      case 'not-found':
      case 'no-entitlement':
      case 'forbidden':
        return onRefusal(answer);
      case 'retry-later':
      case 'network':
      case 'timeout':
      case '5xx':
      case 'unavailable':
      case 'other':
        return onPassingFailure(answer);
    }
  };
}
