import { systemClock, type Clock } from '@/utils/common/clock';

/** How long a request waits to be taken, and how long a new ticket answers for a gained entitlement. */
export const MEMBER_RETICKET_PENDING_TTL_MS = 120_000;

export type MemberReticketReason = 'purchase' | 'redeem' | 'entitlement_gained';

interface Reticket {
  why: MemberReticketReason;
  at: number;
}

const isRecent = (reticket: Reticket, now: number) => now - reticket.at <= MEMBER_RETICKET_PENDING_TTL_MS;

/** Where screens that know nothing of the tunnel leave their wish for a new ticket. It holds the newest one. */
export function createReticketMailbox(clock: Clock = systemClock) {
  let pending: Reticket | null = null;
  let lastOk: Reticket | null = null;
  let handler: (() => void) | null = null;

  /** A purchase also shows as a gained entitlement, before or after it. One ticket serves both. */
  function isAnswered(why: MemberReticketReason, at: number): boolean {
    return lastOk !== null && isRecent(lastOk, at) && [why, lastOk.why].includes('entitlement_gained');
  }

  return {
    /** The handler runs inside this call, and takes the request if it can serve it now. */
    requestMemberReticket(why: MemberReticketReason, at = clock.now()): 'deduped' | 'pending' | 'kicked' {
      if (isAnswered(why, at)) return 'deduped';
      pending = { why, at };
      if (!handler) return 'pending';
      handler();
      return 'kicked';
    },

    takeMemberReticket(at = clock.now()): MemberReticketReason | null {
      const taken = pending;
      pending = null;
      return taken && isRecent(taken, at) ? taken.why : null;
    },

    noteMemberReticketOk(why: MemberReticketReason, at = clock.now()): void {
      lastOk = { why, at };
    },

    resetMemberReticketForSessionEnd(): void {
      pending = null;
      lastOk = null;
    },

    setMemberReticketHandler(next: () => void): void {
      handler = next;
    },

    /** Leaves the handler of a later sign-in in place. */
    clearMemberReticketHandler(known: () => void): void {
      if (handler === known) handler = null;
    },
  };
}

export const {
  requestMemberReticket,
  takeMemberReticket,
  noteMemberReticketOk,
  resetMemberReticketForSessionEnd,
  setMemberReticketHandler,
  clearMemberReticketHandler,
} = createReticketMailbox();
