/*
 * Carries out the ticket refreshes that the detector asks for and turns each outcome into the
 * answer the detector expects. An action goes through a lateness note, one or two refresh
 * attempts, the answer to the detector and then the toasts for the member. The cause of the last
 * fetch and the mark for a too old app sit in the closure, so they last as long as the returned
 * object.
 */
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
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import { APP_VERSION_TOO_OLD } from '@/utils/version-check';
import type { MemberTicketRefreshOutcome } from '../ticket/outcome';
import type { DashboardContext } from '../context';
import { isMemberRtBusy } from '../rebuild/busy';
import { isForbidden, toMemberRtOutcome } from './outcome';
import type { RefusalToasts } from './refusal-toasts';

type FetchAction = Extract<MemberRtAction, { action: 'fetch' }>;

interface Fetched {
  outcome: MemberTicketRefreshOutcome;
  answer: MemberRtFetchResult;
}

/** These may be the fault of the route that the request took. */
const rtBuiltinRetryResults = ['network', 'timeout', '5xx', 'unavailable', 'other'];
/**
 * Pause given to the detector when a refresh was busy but nothing is left to wait for: at a clock
 * of 100,000 ms, until becomes 105,000.
 */
const ASK_AGAIN_MS = 5_000;
const BROKEN_OFF: MemberRtFetchResult = { result: 'other', code: 'rt_fetch_exception', host: 'builtin', ms: 0 };

/** A tunnel counts as ending until the next one opens: a fetch that waited for that would ask every second. */
export const mustFetchWait = (context: DashboardContext): boolean => isMemberRtBusy(context) && !hasTerminalCloseSinceLastOpen();

/** Fetches the ticket that the detector asks for. Every fetch is answered, or the detector would wait for ever. */
export function createRtFetch(context: DashboardContext, detector: MemberRtDetector, toasts: RefusalToasts) {
  const { store, clock, actions } = context;
  // Starting at 'a' keeps a first fetch with cause 'a' behind the throttle; it takes a change from
  // another cause, or a repeat, to pass it.
  let lastRtFetchCause: MemberRtCause = 'a';
  // Set by a 'forbidden' answer, which toMemberRtOutcome gives only for the too old app; later
  // fetches leave it set.
  let isAppTooOld = false;

  function noteLateness({ id, cause, late = 0, fgCatchUp }: FetchAction): void {
    if (late <= 0 && !fgCatchUp) return;
    const { node, net, fg } = detector.snapshot();
    const marker = { stage: 'fetch', cause, id, late, node, net, fg: fgCatchUp ? '0→1' : fg, lat: 0 };
    logApp('info', formatMemberRtMarker(marker));
  }

  async function fetchTicket({ id, cause }: FetchAction): Promise<Fetched> {
    const isRepeat = detector.snapshot().busyTries > 0;
    // A denial must not wait behind the fetch for a mere clue.
    const mayBypass = isRepeat || (cause === 'a' && lastRtFetchCause !== 'a');
    // Must follow the line above: set earlier, it would equal the new cause, and a change to 'a'
    // could not be seen.
    lastRtFetchCause = cause;
    if (!isRepeat && cause === 'a') clearApiRouteForMemberDenied('member_denied');
    // Read before the refresh, so that the answer's node is compared with the one connected when
    // the fetch began.
    const fromNodeId = store.get().memberConnectedNodeId;
    const startedAt = clock.now();

    // Learns the route by comparing two counters before and after the refresh. Both attempts share
    // startedAt, so the ms of a second attempt includes the first.
    async function attempt(bypassThrottle: boolean) {
      const preferredBefore = getMemberTicketPreferredSentCount();
      const dynamicBefore = getMemberTicketDynamicTriedCount();
      const outcome = await actions.ticket.performMemberTicketRefresh('entitlement_denied', { bypassThrottle });
      const viaPreferred = getMemberTicketPreferredSentCount() !== preferredBefore;
      const viaDynamic = getMemberTicketDynamicTriedCount() !== dynamicBefore;
      const answer: MemberRtFetchResult = {
        id,
        host: viaPreferred || viaDynamic ? 'dynamic' : 'builtin',
        ms: clock.now() - startedAt,
        code: outcome.code,
        ...(outcome.httpStatus > 0 && { http: outcome.httpStatus }),
        ...toMemberRtOutcome(outcome, fromNodeId, clock.now()),
      };
      // The route is blamed only if the preferred counter alone moved: a '5xx' with preferred 3 →
      // 4 and dynamic 2 → 2 qualifies, but not with dynamic 2 → 3.
      const blamesRoute = viaPreferred && !viaDynamic && rtBuiltinRetryResults.includes(answer.result);
      return { outcome, answer, blamesRoute };
    }

    const first = await attempt(mayBypass);
    // Read again after the await, as the detector may have given up on this id meanwhile; a second
    // attempt would then serve nobody.
    const { slot, fetchId } = detector.snapshot();
    const isAwaited = slot === 'fetch' && fetchId === id;
    if (!first.blamesRoute || !isAwaited) return first;
    clearApiRouteForMemberDenied('member_fetch_failed');
    return attempt(true);
  }

  function tellDetector({ outcome, answer }: Fetched): void {
    // "busy" makes the detector wait for the end of a run, and that run is over.
    if (answer.result === 'busy' && !mustFetchWait(context)) {
      return detector.onFetchResult({ ...answer, result: 'throttled', until: clock.now() + ASK_AGAIN_MS });
    }
    detector.onFetchResult(answer);
    // An outcome with applyFailed has just been answered as 'new' or 'switched', so the failure
    // needs this event of its own.
    if (outcome.applyFailed) detector.onEvent('apply-failed', { id: answer.id, why: outcome.code });
  }

  function tellMember({ outcome, answer: { result, nodeId } }: Fetched): void {
    // Tested first because a concurrent limit that comes with status 403 would also pass
    // isForbidden and get the wrong toast.
    if (outcome.code === CONCURRENT_CONNECTION_LIMIT) toasts.noteMemberConcurrentLimit('refresh');
    else if (isForbidden(outcome) && outcome.code !== APP_VERSION_TOO_OLD) toasts.noteForbidden(outcome.code);
    else if (['new', 'switched', 'same'].includes(result)) toasts.noteTicketIssued();

    // 'switched' can also come with applyFailed, when the tunnel has not taken the new ticket.
    if (result !== 'switched' || outcome.applyFailed) return;
    actions.follow.refetchPublicIpSoon(() => logApp('info', `[vpn579-rt-ip-refetch] reason=switched node=${nodeId}`));
  }

  async function runMemberRtFetch(action: FetchAction): Promise<void> {
    noteLateness(action);
    try {
      const fetched = await fetchTicket(action);
      // Set before the detector hears the answer, so that whatever it does in response already
      // reads the right value.
      if (fetched.answer.result === 'forbidden') isAppTooOld = true;
      tellDetector(fetched);
      tellMember(fetched);
    } catch (error) {
      logApp('error', 'member_rt_fetch_failed', error);
      // A detector that has its answer ignores this one.
      detector.onFetchResult({ ...BROKEN_OFF, id: action.id });
    }
  }

  return { runMemberRtFetch, isAppTooOld: () => isAppTooOld };
}
