import type { Context } from './context';
import { markerCode } from './markers';
import type { MemberRtCause, MemberRtGiveUpPage } from './types';

export const MEMBER_RT_MAX_CYCLES = 2;
/** A ticket that held for longer has helped, and does not count towards giving up. */
export const MEMBER_RT_CYCLE_RESET_MS = 600_000;

interface Tally {
  cycles: number;
  lastCycle: 'ticket' | 'fail' | null;
  lastOkAt: number | null;
  firstDenyAfterOk: number | null;
}

/** How things stood before the last new ticket, in case that does not reach the engine. */
interface PendingApply {
  id: number;
  cause: MemberRtCause;
  tally: Tally;
  node: number | null;
  legs: number;
}

const NONE: Tally = { cycles: 0, lastCycle: null, lastOkAt: null, firstDenyAfterOk: null };

/** Counts the fetches that did not end the denials. A cycle is one that brought a ticket or was refused for good. */
export function createCycles({ clock, connection, markers }: Context) {
  let tally = NONE;
  let same = 0;
  let pendingApply: PendingApply | null = null;

  function reset(): void {
    tally = NONE;
    same = 0;
    pendingApply = null;
  }

  return {
    reset,
    count: (): number => tally.cycles,
    sameCount: (): number => same,
    areSpent: (): boolean => tally.cycles >= MEMBER_RT_MAX_CYCLES,
    giveUpPage: (): MemberRtGiveUpPage => (tally.lastCycle === 'fail' ? 'no-entitlement' : 'line-unavailable'),

    noteDenyHit(): void {
      if (tally.lastOkAt === null || tally.firstDenyAfterOk !== null) return;
      tally = { ...tally, firstDenyAfterOk: clock.now() };
    },

    resetIfTicketHeld(cause: MemberRtCause, lat: number): void {
      const { cycles, lastOkAt, firstDenyAfterOk } = tally;
      if (cycles + same === 0 || lastOkAt === null || firstDenyAfterOk === null) return;
      const heldMs = firstDenyAfterOk - lastOkAt;
      if (heldMs <= MEMBER_RT_CYCLE_RESET_MS) return;
      markers.send('cycle-reset', { cause, after_ok_s: Math.floor(heldMs / 1000), cycles, same }, lat);
      reset();
    },

    noteNewTicket(id: number, cause: MemberRtCause): void {
      pendingApply = { id, cause, tally, node: connection.node, legs: connection.legs };
      tally = { cycles: tally.cycles + 1, lastCycle: 'ticket', lastOkAt: clock.now(), firstDenyAfterOk: null };
    },

    /** True the first time. */
    noteSameTicket(): boolean {
      same += 1;
      if (same === 1) tally = { ...tally, lastOkAt: clock.now(), firstDenyAfterOk: null };
      return same === 1;
    },

    noteRefusal(): void {
      pendingApply = null;
      tally = { ...tally, cycles: tally.cycles + 1, lastCycle: 'fail' };
    },

    takeTicketBack(id: number | undefined, why: string | undefined): void {
      if (!pendingApply || pendingApply.id !== id) return;
      const { cause, node, legs } = pendingApply;
      tally = pendingApply.tally;
      pendingApply = null;
      Object.assign(connection, { node, legs });
      markers.send('apply-failed', { cause, id, why: markerCode(why) ?? '-', cycles: tally.cycles });
    },
  };
}

export type Cycles = ReturnType<typeof createCycles>;
