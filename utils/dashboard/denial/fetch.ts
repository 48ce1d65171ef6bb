import {
  clearApiRouteForMemberDenied,
  getMemberTicketDynamicTriedCount,
  getMemberTicketPreferredSentCount,
} from '@/utils/backend/fetch';
import { logApp } from '@/utils/logger';
import { CONCURRENT_CONNECTION_LIMIT } from '@/utils/member-api';
import {
  formatMemberRtMarker,
  type MemberRtAction,
  type MemberRtCause,
  type MemberRtDetector,
  type MemberRtFetchResult,
} from '@/utils/member-connection/rt-detector';
import { APP_VERSION_TOO_OLD } from '@/utils/version-check';
import type { MemberTicketRefreshOutcome } from '../actions';
import type { DashboardContext } from '../context';
import { isMemberRtBusy } from '../rebuild/busy';
import { isForbidden, toMemberRtOutcome } from './outcome';
import type { RefusalToasts } from './refusal-toasts';

type FetchAction = Extract<MemberRtAction, { action: 'fetch' }>;

/** These may be the fault of the route that the request took. */
const rtBuiltinRetryResults = ['network', 'timeout', '5xx', 'unavailable', 'other'];
const ASK_AGAIN_MS = 5_000;

/** Fetches the ticket that the detector asks for. Every fetch is answered, or the detector would wait for ever. */
export function createRtFetch(context: DashboardContext, detector: MemberRtDetector, toasts: RefusalToasts) {
  const { store, clock, actions } = context;
  let lastRtFetchCause: MemberRtCause = 'a';

  function noteLateness({ id, cause, late = 0, fgCatchUp }: FetchAction): void {
    if (late <= 0 && !fgCatchUp) return;
    const { node, net, fg } = detector.snapshot();
    logApp('info', formatMemberRtMarker({ stage: 'fetch', cause, id, late, node, net, fg: fgCatchUp ? '0→1' : fg, lat: 0 }));
  }

  async function fetchTicket({ id, cause }: FetchAction) {
    const isRepeat = detector.snapshot().busyTries > 0;
    // A denial must not wait behind the fetch for a mere clue.
    const mayBypass = isRepeat || (cause === 'a' && lastRtFetchCause !== 'a');
    lastRtFetchCause = cause;
    if (!isRepeat && cause === 'a') clearApiRouteForMemberDenied('member_denied');
    const fromNodeId = store.get().memberConnectedNodeId;
    const startedAt = clock.now();

    async function attempt(bypassThrottle: boolean) {
      const [preferred, dynamic] = [getMemberTicketPreferredSentCount(), getMemberTicketDynamicTriedCount()];
      const outcome = await actions.ticket.performMemberTicketRefresh('entitlement_denied', { bypassThrottle });
      const viaPreferred = getMemberTicketPreferredSentCount() !== preferred;
      const viaDynamic = getMemberTicketDynamicTriedCount() !== dynamic;
      const answer: MemberRtFetchResult = {
        id,
        host: viaPreferred || viaDynamic ? 'dynamic' : 'builtin',
        ms: clock.now() - startedAt,
        code: outcome.code,
        ...(outcome.httpStatus > 0 && { http: outcome.httpStatus }),
        ...toMemberRtOutcome(outcome, fromNodeId, clock.now()),
      };
      return { outcome, answer, blamesRoute: viaPreferred && !viaDynamic && rtBuiltinRetryResults.includes(answer.result) };
    }

    const first = await attempt(mayBypass);
    const { slot, fetchId } = detector.snapshot();
    if (!first.blamesRoute || slot !== 'fetch' || fetchId !== id) return first;
    clearApiRouteForMemberDenied('member_fetch_failed');
    return attempt(true);
  }

  function tellMember(outcome: MemberTicketRefreshOutcome, { result }: MemberRtFetchResult): void {
    if (outcome.code === CONCURRENT_CONNECTION_LIMIT) toasts.noteMemberConcurrentLimit('refresh');
    else if (isForbidden(outcome) && outcome.code !== APP_VERSION_TOO_OLD) toasts.noteForbidden(outcome.code);
    else if (['new', 'switched', 'same'].includes(result)) toasts.noteTicketIssued();
  }

  return async function runMemberRtFetch(action: FetchAction): Promise<void> {
    const { id } = action;
    noteLateness(action);
    const fetched = await fetchTicket(action).catch((error: unknown) => logApp('error', 'member_rt_fetch_failed', error));
    if (!fetched) return detector.onFetchResult({ id, result: 'other', code: 'rt_fetch_exception', host: 'builtin', ms: 0 });

    const { outcome, answer } = fetched;
    tellMember(outcome, answer);
    // "busy" makes the detector wait for the end of a run, which would never come.
    const isFreeAgain = answer.result === 'busy' && !isMemberRtBusy(context);
    detector.onFetchResult(isFreeAgain ? { ...answer, result: 'throttled', until: clock.now() + ASK_AGAIN_MS } : answer);
    if (outcome.applyFailed) return detector.onEvent('apply-failed', { id, why: outcome.code });
    if (answer.result !== 'switched') return;
    actions.follow.refetchPublicIpSoon(() => logApp('info', `[vpn579-rt-ip-refetch] reason=switched node=${answer.nodeId}`));
  };
}
