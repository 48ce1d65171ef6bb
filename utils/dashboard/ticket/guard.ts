import { isWithin } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { decideMemberRateLimitGate } from '@/utils/member-connection/backoff';
import type { DashboardContext } from '../context';
import { isDashboardBusy } from '../rebuild/busy';
import { outageWaitMs } from '../recover/outage';
import type { MemberTicketRefreshOutcome, RefreshTrigger } from './outcome';
import type { Renewal } from './renewal';

const THROTTLE_MS = 60_000;
const LONGEST_WAIT_MS = 300_000;
/** From the ticket's end, when the tunnel carries nothing any more, while the member looks on. */
const LONGEST_WAIT_IN_FRONT_MS = 60_000;
const MAX_ATTEMPTS = 5;
/** After so long without an attempt the budget is whole again. */
const BUDGET_DECAY_MS = 600_000;
const SKIP_LOG_GAP_MS = 60_000;
/** These bring limits of their own. */
const UNCOUNTED: readonly RefreshTrigger[] = ['entitlement_denied', 'ge_fallthrough'];

/** The node that a refresh is for, or the outcome of one that may not begin. Null is a tunnel whose node nobody knows. */
type Admission = { nodeId: number | null } | { skipped: MemberTicketRefreshOutcome };

/** Decides whether a refresh may begin, and keeps its throttle and its budget of attempts. */
export function createRefreshGuard(context: DashboardContext, renewal: Renewal) {
  const { store, held, clock, rebuild } = context;
  const refreshSkipLoggedAt = new Map<string, number>();
  let refreshAttempts = 0;
  let lastRefreshAt = 0;
  /** The same, but a fresh budget leaves it alone. */
  let refreshLockAt = 0;
  /** Till then only a caller that cannot wait gets through. */
  let throttledUntil = 0;
  /** Refreshes in a row that the service has not answered. */
  let unanswered = 0;

  function isThrottled(trigger: RefreshTrigger, bypassThrottle: boolean): boolean {
    // More than the longest wait is left only when the phone's clock was set back.
    if (!isWithin(LONGEST_WAIT_MS, throttledUntil - LONGEST_WAIT_MS, clock.now())) return false;
    if (!bypassThrottle) return true;
    const sinceLastMs = clock.now() - lastRefreshAt;
    logApp('info', 'member_ticket_refresh_throttle_bypassed', { trigger, sinceLastMs, attempt: refreshAttempts });
    return false;
  }

  function isBudgetSpent(trigger: RefreshTrigger): boolean {
    if (trigger === 'entitlement_denied' || refreshAttempts < MAX_ATTEMPTS) return false;
    if (!isWithin(BUDGET_DECAY_MS, lastRefreshAt, clock.now())) {
      refreshAttempts = 0;
      logApp('info', 'member_ticket_refresh_budget_decayed', { trigger });
      return false;
    }
    if (renewal.isArmed()) return true;
    // Nothing else would try again once the budget is whole.
    const fireAt = lastRefreshAt + BUDGET_DECAY_MS + 5_000;
    logApp('info', 'member_ticket_giveup_rearmed', { trigger, attempt: refreshAttempts, fireAt });
    renewal.armAt(fireAt);
    return true;
  }

  function reasonToSkip(trigger: RefreshTrigger, bypassThrottle: boolean): string | null {
    if (rebuild.running() === 'refresh') return 'in_flight';
    if (!store.get().isVpnConnected) return 'not_connected';
    if (isDashboardBusy(context)) return 'busy';
    if (isThrottled(trigger, bypassThrottle)) return 'throttled';
    return isBudgetSpent(trigger) ? 'max_attempts' : null;
  }

  function skip(code: string, trigger: RefreshTrigger): Admission {
    const now = clock.now();
    if (now - (refreshSkipLoggedAt.get(code) ?? -Infinity) >= SKIP_LOG_GAP_MS) {
      refreshSkipLoggedAt.set(code, now);
      const lockHeldMs = rebuild.running() === 'refresh' ? now - refreshLockAt : null;
      logApp('info', 'member_ticket_refresh_skipped', { reason: code, trigger, attempt: refreshAttempts, lockHeldMs });
    }
    const skipped: MemberTicketRefreshOutcome = { code, nodeId: null, httpStatus: 0 };
    if (code === 'throttled') skipped.throttledUntil = throttledUntil;
    return { skipped };
  }

  /** Takes an attempt back that says nothing against the next. */
  function refund(trigger: RefreshTrigger): void {
    if (!UNCOUNTED.includes(trigger)) refreshAttempts = Math.max(0, refreshAttempts - 1);
  }

  function longestWaitMs(): number {
    const endsAt = renewal.expiresAt();
    if (held.appStateNow === 'background' || endsAt === null) return LONGEST_WAIT_MS;
    return Math.min(LONGEST_WAIT_MS, Math.max(0, endsAt - clock.now()) + LONGEST_WAIT_IN_FRONT_MS);
  }

  /** The tries follow soon at first, and then move apart. */
  function planNextTry(): void {
    unanswered += 1;
    throttledUntil = clock.now() + outageWaitMs(unanswered, longestWaitMs());
    renewal.retryAt(throttledUntil);
  }

  /** The next refresh that the service does not answer counts as the first. */
  function startOver(): void {
    if (unanswered > 0) throttledUntil = 0;
    unanswered = 0;
  }

  return {
    /** Counts the attempt that it lets begin. */
    admit(trigger: RefreshTrigger, bypassThrottle: boolean): Admission {
      const reason = reasonToSkip(trigger, bypassThrottle);
      if (reason !== null) return skip(reason, trigger);
      if (decideMemberRateLimitGate(clock.now(), { count: false }).blocked) return skip('rate_limited', trigger);
      lastRefreshAt = clock.now();
      refreshLockAt = lastRefreshAt;
      throttledUntil = lastRefreshAt + THROTTLE_MS;
      if (!UNCOUNTED.includes(trigger)) refreshAttempts += 1;
      return { nodeId: store.get().memberConnectedNodeId };
    },

    attempts: () => refreshAttempts,

    refund,
    startOver,
    isUnanswered: (): boolean => unanswered > 0,

    /** The service was out of reach or in trouble. */
    noteUnanswered(trigger: RefreshTrigger): void {
      if (UNCOUNTED.includes(trigger)) return;
      refund(trigger);
      planNextTry();
    },

    /** The same for a reconnect. One that followed on such a refresh finds the next try planned. */
    noteReconnectUnanswered(): void {
      if (unanswered === 0 || !renewal.isRetryPlanned()) planNextTry();
    },

    /** A ticket has come, and they say nothing against the next one. */
    forgetAttempts(): void {
      refreshAttempts = 0;
      unanswered = 0;
    },

    resetRefreshBudget(): void {
      refreshAttempts = 0;
      lastRefreshAt = 0;
      throttledUntil = 0;
      unanswered = 0;
    },
  };
}

export type RefreshGuard = ReturnType<typeof createRefreshGuard>;
