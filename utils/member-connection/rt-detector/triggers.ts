import { isWithin } from '@/utils/common/clock';
import type { ClueBackoff } from './backoff';
import type { Context } from './context';
import type { Cycles } from './cycles';
import type { FetchSlot } from './fetch-slot';
import type { Red } from './red';
import type { MemberRtCause, MemberRtFields } from './types';
import type { Windows } from './windows';

/** From a hit that got through to the next hit or clue that may. */
export const MEMBER_RT_A_THROTTLE_MS = 60_000;

/** Asked for only when a marker is sent: an outage brings hundreds of hits a second that the gates turn away. */
type Details = () => MemberRtFields;

interface Parts {
  windows: Windows;
  cycles: Cycles;
  clueBackoff: ClueBackoff;
  red: Red;
  slot: FetchSlot;
}

/** The gates between the evidence and a fetch. */
export function createTriggers(context: Context, { windows, cycles, clueBackoff, red, slot }: Parts) {
  const { clock, markers } = context;
  let seq = 0;
  let lastTriggerAt = -Infinity;

  function closedGate(lat: number): string | null {
    if (red.kind()) return 'stopped';
    slot.dropOldPlan(lat);
    return slot.state() || isWithin(MEMBER_RT_A_THROTTLE_MS, lastTriggerAt, clock.now()) ? 'backoff' : null;
  }

  function closedClueGate(cause: MemberRtCause, lat: number): string | null {
    if (clueBackoff.isHolding()) return 'clue-backoff';
    cycles.resetIfTicketHeld(cause, lat);
    return cycles.areSpent() ? 'max-cycles' : null;
  }

  function suppress(cause: MemberRtCause, reason: string, details: Details, lat: number): void {
    if (markers.takeTurn('suppressed', cause)) markers.send('suppressed', { cause, reason, ...details() }, lat);
  }

  return {
    seq: (): number => seq,

    /** A hit that is turned away leaves its window full, so the next line tries again. */
    onHit(cause: MemberRtCause, lat: number, count: MemberRtFields, address: Details): void {
      const reason = closedGate(lat);
      if (reason) return suppress(cause, reason, address, lat);
      windows.clearCause(cause);
      seq += 1;
      lastTriggerAt = clock.now();
      markers.send('trigger', { cause, seq, ...count, ...address() }, lat);
      cycles.resetIfTicketHeld(cause, lat);
      if (cycles.areSpent()) {
        markers.send('giveup', { cause, cycles: cycles.count() }, lat);
        return context.act({ action: 'giveup', page: cycles.giveUpPage() });
      }
      slot.request(cause);
      context.setAwaitingFirst(true);
    },

    /** A clue is too weak to be shown to the member, to hold a denial back, or to give up on. */
    onClue(cause: MemberRtCause, lat: number, details: Details): void {
      const reason = closedGate(lat) ?? closedClueGate(cause, lat);
      if (reason) return suppress(cause, reason, details, lat);
      seq += 1;
      markers.send('trigger', { cause, seq, ...details() }, lat);
      slot.request(cause);
    },

    reset(): void {
      seq = 0;
      lastTriggerAt = -Infinity;
    },
  };
}

export type Triggers = ReturnType<typeof createTriggers>;
