/*
 * Renews the ticket of the running tunnel by building a new profile and opening it. The guard
 * admits or skips the call first; an admitted one gets an Attempt, which refresh fills in as it
 * goes and fail reads to judge how far it came. A profile that brings the ticket already in use
 * ends the work before the tunnel is touched. Success clears the guard's counters, while a failure
 * may plan another try, announce a missing ticket or give the tunnel up. Every ending becomes an
 * outcome code, and the run is ended last.
 */
import { logApp } from '@/utils/logger';
import { CONCURRENT_CONNECTION_LIMIT } from '@/utils/member-api';
import { MemberConnectError, type BuiltMemberProfile } from '@/utils/member-connection/connect';
import { assumeNativeCommitted, renewProbeScope } from '@/utils/member-connection/open';
import { closeAllTimerWindows } from '@/utils/tunnel/timer-window';
import type { DashboardContext } from '../context';
import { buildInTime, failureCode, timedOutStep } from '../rebuild/build';
import { RECONNECT_FAILED_TOAST } from '../recover/network-changes';
import { isUnanswered } from '../recover/outage';
import type { Run } from '../rebuild/rebuild';
import { sessionRoutingMode } from '../state';
import type { RefreshGuard } from './guard';
import type { MemberTicketRefreshOutcome, RefreshTrigger } from './outcome';
import type { Renewal } from './renewal';
import { endsNoLater, endsTogether } from './same-ticket';
import { createStages, type Stages } from './stages';

export const MEMBER_REFRESH_TIMEOUT_PREFIX = 'MEMBER_REFRESH_TIMEOUT_';

/**
 * The status is 0 because these outcomes are decided here and carry no answer of the service.
 */
const outcome = (code: string, nodeId: number | null = null) => ({ code, nodeId, httpStatus: 0 });

/** One refresh, as far as it has come. */
interface Attempt {
  trigger: RefreshTrigger;
  nodeId: number | null;
  requestedAt: number;
  run: Run;
  stages: Stages;
  /**
   * Stays null until a built ticket is about to be opened. A failure with a node here therefore
   * means that the ticket came and was not applied.
   */
  builtNodeId: number | null;
  committed: boolean;
}

/** Fetches a ticket for the connected node and puts it into force. The function that it returns never rejects. */
export function createRefresh(context: DashboardContext, guard: RefreshGuard, renewal: Renewal) {
  const { store, held, clock, inputs, events, rebuild, actions } = context;

  /** The outcome when the service has answered with the ticket in use, which is not worth a new tunnel. */
  function keepSameTicket(attempt: Attempt, built: BuiltMemberProfile): MemberTicketRefreshOutcome | null {
    const { trigger, nodeId, requestedAt, stages } = attempt;
    const expiresAt = built.ticketExpiresAt;
    const previous = renewal.expiresAt();

    function note(reason: string, more: object = {}): void {
      logApp('info', 'member_ticket_refresh_skipped', {
        reason,
        trigger,
        attempt: guard.attempts(),
        expiresAt,
        requestedAt,
        sameTicket: true,
        ...more,
        stageMs: stages.stageMs(),
      });
    }

    // A denied entitlement is answered with "same_ticket" only if both the node and the end of the
    // ticket are unchanged. The same end on another node goes on to be opened.
    if (trigger === 'entitlement_denied' && built.nodeId === nodeId && endsTogether(expiresAt, previous)) {
      note('same_ticket_denied');
      return outcome('same_ticket', nodeId);
    }
    // Only a timed renewal may be put off. Other triggers open the profile even if its ticket ends
    // no later than the present one.
    if (trigger !== 'renewal' || previous === null || !endsNoLater(expiresAt, previous)) return null;
    const deferUntil = renewal.deferForSameTicket();
    // When the renewal grants no later time, the profile is opened after all.
    if (deferUntil === null) return null;
    // A deferred try costs nothing: the count that admit raised from 2 to 3 goes back to 2.
    guard.refund(trigger);
    // Measured from the request and not from now: a ticket ending at 900,000 and asked for at
    // 840,000 had 60,000 ms left.
    const remainingAtRequestMs = previous - requestedAt;
    note('same_ticket_deferred', { deferUntil, remainingAtRequestMs, renewMarginMs: renewal.marginMs() });
    return outcome('pending');
  }

  function noteRenewed({ trigger, requestedAt, stages }: Attempt, built: BuiltMemberProfile, prevExpiresAt: number | null) {
    guard.forgetAttempts();
    logApp('info', 'member_ticket_renewed', {
      nodeId: built.nodeId,
      reason: trigger,
      nextExpiresAt: built.ticketExpiresAt,
      requestedAt,
      prevExpiresAt,
      sameTicket: false,
      renewedBeforeExpiryMs: prevExpiresAt === null ? null : prevExpiresAt - clock.now(),
      stageMs: stages.stageMs(),
      appState: held.appStateNow,
    });
    closeAllTimerWindows('renewed');
  }

  async function refresh(attempt: Attempt): Promise<MemberTicketRefreshOutcome> {
    const { trigger, nodeId, run, stages } = attempt;
    const built = await buildInTime({ nodeId, intent: 'refresh' }, {}, sessionRoutingMode(store.get()));
    stages.end();
    // Checked before the ticket is compared, so a stopped run neither defers the renewal nor
    // refunds the attempt.
    if (run.stoppedBy()) return outcome('cancelled');
    const same = keepSameTicket(attempt, built);
    if (same) return same;

    attempt.builtNodeId = built.nodeId;
    // Set for this trigger alone, but the release given to the run clears it for all of them.
    if (trigger === 'entitlement_denied') store.set({ rtRefreshing: true });
    // Read before the open, so that the log compares the new ticket with the one it replaces.
    const prevExpiresAt = renewal.expiresAt();
    const hasOtherExit = trigger === 'ge_fallthrough';
    const isOpen = await run.open(built, { reason: `refresh_${trigger}`, askedNodeId: nodeId, hasOtherExit }, {
      onStep(step) {
        if (step === 'set_profile' && hasOtherExit) renewProbeScope(trigger, nodeId);
        stages.begin(step);
      },
      onProfileSet() {
        attempt.committed = true;
      },
    });
    if (!isOpen) return outcome('cancelled');
    noteRenewed(attempt, built, prevExpiresAt);
    return outcome('ok', built.nodeId);
  }

  function fail(attempt: Attempt, error: unknown): MemberTicketRefreshOutcome {
    const { trigger, requestedAt, run, stages, builtNodeId } = attempt;
    const code = failureCode(error, MEMBER_REFRESH_TIMEOUT_PREFIX, 'MEMBER_TICKET_REFRESH_FAILED');
    // The flag is set by the profile callback; the error is consulted as well, since a step may
    // fail before that callback has run.
    const committed = assumeNativeCommitted(attempt.committed, error);
    logApp('warn', 'member_ticket_invalid_reticket', {
      attempt: guard.attempts(),
      outcome: 'failed',
      reason: trigger,
      code,
      committed,
      timeoutStep: timedOutStep(error),
      failedStage: stages.last(),
      requestedAt,
      stageMs: stages.stageMs(),
    });
    // A stopped run leaves its log line above, but plans no retry and shows the member nothing.
    if (run.stoppedBy()) return outcome('cancelled');
    // A build that ran out of time counts as unanswered too, while a timeout in a later step does
    // not by itself. For counted triggers the guard then refunds the attempt and plans the next
    // try.
    if (isUnanswered(error) || timedOutStep(error) === 'build') guard.noteUnanswered(trigger);
    if (trigger === 'invalid') events.announce('ticketMissing');
    // A fetch of the detector tells the member itself.
    if (code === CONCURRENT_CONNECTION_LIMIT && trigger !== 'entitlement_denied') {
      actions.denial.noteMemberConcurrentLimit('refresh');
    }
    // Once the new profile is committed, the failure is no longer harmless to the tunnel, so the
    // rebuild is given up and the member is told. Before that point no toast is shown here.
    if (committed) {
      rebuild.giveUp(error);
      inputs.get().showToast(RECONNECT_FAILED_TOAST, 'error');
    }
    // An error of another kind has none of these fields, so the status falls back to 0 and the
    // rest stay undefined.
    const { httpStatus = 0, boAction, retryAfterSeconds } = error instanceof MemberConnectError ? error : {};
    return { code, nodeId: builtNodeId, httpStatus, boAction, retryAfterSeconds, applyFailed: builtNodeId !== null };
  }

  const begin = (trigger: RefreshTrigger): Run =>
    rebuild.begin('ticket_refresh', { reason: `refresh_${trigger}`, release: () => store.set({ rtRefreshing: false }) });

  return async function performMemberTicketRefresh(
    trigger: RefreshTrigger,
    { bypassThrottle = false } = {},
  ): Promise<MemberTicketRefreshOutcome> {
    // Admission already counts the attempt and starts the throttle, so it must be asked once per
    // call and before a run begins.
    const admission = guard.admit(trigger, bypassThrottle);
    if ('skipped' in admission) {
      // A skipped call still announces the missing ticket if earlier refreshes went unanswered,
      // because fail will not run for it.
      if (trigger === 'invalid' && guard.isUnanswered()) events.announce('ticketMissing');
      return admission.skipped;
    }
    const attempt: Attempt = {
      trigger,
      nodeId: admission.nodeId,
      requestedAt: clock.now(),
      run: begin(trigger),
      stages: createStages(clock),
      builtNodeId: null,
      committed: false,
    };
    try {
      // The await is needed: without it a rejection would miss the catch, and the run would end
      // while the refresh was still going on.
      return await refresh(attempt);
    } catch (error) {
      return fail(attempt, error);
    } finally {
      attempt.run.end();
    }
  };
}
