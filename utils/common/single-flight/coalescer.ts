import { systemClock, type Clock } from '@/utils/common/clock';
import { INFLIGHT_STALE_MS } from './single-flight';

/** Triggers this close to the start of a refresh are taken as the same one. */
export const COALESCE_JOIN_WINDOW_MS = 2_000;

interface BeginAnswer {
  /** "start": refresh now. "coalesced": the running refresh will do. "queued": it will be repeated. */
  outcome: 'start' | 'coalesced' | 'queued';
  /** 0 unless the refresh starts. */
  ticket: number;
}

export interface RefreshCoalescer {
  begin(key: number, now?: number): BeginAnswer;
  /** Whether what this refresh found out may still be applied. */
  isCurrent(ticket: number): boolean;
  /** Ends a refresh; true when one more is owed. */
  end(ticket: number): boolean;
}

interface CoalescerOptions {
  staleMs?: number;
  joinWindowMs?: number;
}

export function createRefreshCoalescer(
  { staleMs = INFLIGHT_STALE_MS, joinWindowMs = COALESCE_JOIN_WINDOW_MS }: CoalescerOptions = {},
  clock: Clock = systemClock,
): RefreshCoalescer {
  let lastTicket = 0;
  let current: { ticket: number; key: number; at: number; owesRerun: boolean } | null = null;

  const isCurrent = (ticket: number) => current?.ticket === ticket;

  return {
    begin(key, now = clock.now()) {
      const age = current ? now - current.at : -1;
      if (!current || age < 0 || age >= staleMs) {
        lastTicket += 1;
        current = { ticket: lastTicket, key, at: now, owesRerun: false };
        return { outcome: 'start', ticket: lastTicket };
      }
      if (key === current.key && age <= joinWindowMs) return { outcome: 'coalesced', ticket: 0 };
      current.owesRerun = true;
      return { outcome: 'queued', ticket: 0 };
    },
    isCurrent,
    end(ticket) {
      if (!current || !isCurrent(ticket)) return false;
      const { owesRerun } = current;
      current = null;
      return owesRerun;
    },
  };
}
