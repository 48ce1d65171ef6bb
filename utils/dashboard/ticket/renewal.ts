import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT } from '@/utils/member-connection/connect';
import {
  cancelRenewWake,
  claimRenewWake,
  decideRenewWake,
  releaseRenewWake,
  scheduleRenewWake,
} from '@/utils/tunnel/timer-window';
import type { DashboardContext } from '../context';

/** No renewal follows sooner on another, and none is tried again so close to the ticket's end. */
const LEAST_DELAY_MS = 30_000;
const RETRY_MS = 60_000;
/** The service hands out the same ticket until it has ended; the next try then comes 15 s after its end. */
const SAME_TICKET_DEFER_MS = MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT + 15_000;

interface Plan {
  at: number;
  /** The one before brought no ticket. */
  isRetry: boolean;
}

/** When the ticket is renewed. A timer does it in the foreground; the phone's wake does it while timers sleep. */
export function createRenewal({ store, clock, events, actions }: DashboardContext) {
  const renewWakeOwner = Symbol('member-renew-wake');
  const memberRenewTimer = createTimerSlot(clock);
  /** The next renewal, for whichever of timer and wake comes first. */
  let next: Plan | null = null;
  let memberTicketExpiresAt: number | null = null;
  let memberTicketDeferUntil: number | null = null;
  let memberRenewMarginMs = MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT;

  const isRetryPlanned = (): boolean => next?.isRetry === true;
  const effectiveExpiry = () => memberTicketDeferUntil ?? memberTicketExpiresAt;

  function memberTicketRenewDueAt(): number | null {
    // The margin of the service belongs to a ticket that can be renewed before its end.
    if (memberTicketDeferUntil !== null) return memberTicketDeferUntil - MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT;
    return memberTicketExpiresAt === null ? null : memberTicketExpiresAt - memberRenewMarginMs;
  }

  function plan(at: number, isRetry = false): void {
    next = { at, isRetry };
    memberRenewTimer.set(at - clock.now(), fire);
    claimRenewWake(renewWakeOwner, handleMemberRenewWake);
    scheduleRenewWake(at);
  }

  function fire(): void {
    const isRetry = isRetryPlanned();
    next = null;
    memberRenewTimer.clear();
    if (!actions.recover.followOwedChange()) void fireMemberTicketRenewal(isRetry);
  }

  /** A renewal that brings no ticket is tried once more. One that the service has not answered is planned anew already. */
  async function fireMemberTicketRenewal(isRetry: boolean): Promise<void> {
    const { code } = await actions.ticket.performMemberTicketRefresh('renewal', { bypassThrottle: isRetry });
    const expiry = effectiveExpiry();
    if (code === 'ok' || isRetry || expiry === null || next) return;
    const spareMs = expiry - clock.now() - LEAST_DELAY_MS;
    if (spareMs > 0) plan(clock.now() + Math.min(RETRY_MS, spareMs), true);
  }

  function handleMemberRenewWake(fireAtMs: number): void {
    const dueAt = next?.at ?? null;
    const connected = store.get().isVpnConnected;
    const { action, delayMs } = decideRenewWake(dueAt, clock.now(), connected);
    const dueInMs = dueAt === null ? null : dueAt - clock.now();
    logApp('info', `[RENEWWAKE] js_${action}`, { fireAtMs, dueInMs, delayMs, connected });
    if (action === 'fire') fire();
    else if (action === 'rearm' && next) plan(next.at, next.isRetry);
  }

  /** Leaves what is known of the ticket as it is. */
  const armAt = (dueAt: number): void => plan(Math.max(dueAt, clock.now() + LEAST_DELAY_MS));

  function disarm(reason: string): void {
    next = null;
    memberRenewTimer.clear();
    memberTicketExpiresAt = null;
    memberTicketDeferUntil = null;
    if (releaseRenewWake(renewWakeOwner)) cancelRenewWake(reason);
  }

  function scheduleMemberTicketRenewal(expiresAt: number | null, marginMs: number): void {
    if (expiresAt === null) return disarm('no_expiry');
    const ttlMs = expiresAt - clock.now();
    const cappedMs = ttlMs > 0 ? Math.min(marginMs, Math.floor(ttlMs / 2)) : marginMs;
    if (cappedMs < marginMs) logApp('warn', 'member_ticket_renew_margin_capped', { marginMs, cappedMs, ttlMs });
    memberTicketExpiresAt = expiresAt;
    memberTicketDeferUntil = null;
    memberRenewMarginMs = cappedMs;
    armAt(expiresAt - cappedMs);
  }

  /** Puts the renewal off until the ticket has ended, and answers until when; null when it has ended already. */
  function deferForSameTicket(): number | null {
    if (memberTicketExpiresAt === null || clock.now() >= memberTicketExpiresAt) return null;
    memberTicketDeferUntil = memberTicketExpiresAt + SAME_TICKET_DEFER_MS;
    armAt(memberTicketDeferUntil - MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT);
    return memberTicketDeferUntil;
  }

  /** The ticket is to be renewed by now, or that was tried in vain. */
  function isDue(): boolean {
    const dueAt = memberTicketRenewDueAt();
    return store.get().isVpnConnected && (isRetryPlanned() || (dueAt !== null && clock.now() >= dueAt));
  }

  /** After a stop that failed: it took the wake away, and may have overtaken a renewal. */
  function resume(): void {
    const dueAt = memberTicketRenewDueAt();
    if (dueAt !== null) armAt(dueAt);
  }

  return {
    expiresAt: () => memberTicketExpiresAt,
    marginMs: () => memberRenewMarginMs,
    isArmed: (): boolean => next !== null,
    isRetryPlanned,
    armAt,
    retryAt: (at: number): void => plan(at, true),
    deferForSameTicket,
    isDue,
    start: (): Stop =>
      stopAll(
        events.on('opened', (tunnel) => scheduleMemberTicketRenewal(tunnel.ticketExpiresAt, tunnel.refreshBeforeMs)),
        events.on('closeFailed', resume),
        events.on('closed', ({ reason }) => disarm(`close_${reason}`)),
        () => disarm('session_end'),
      ),
  };
}

export type Renewal = ReturnType<typeof createRenewal>;
