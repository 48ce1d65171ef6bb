import { isWithin } from '@/utils/common/clock';
import { WARN_LEVEL } from '@/utils/logs/engine-log';
import { MEMBER_RT_DENIED_LITERAL } from '@/utils/tunnel/engine';
import { quietly } from '../quietly';
import type { EngineLine } from './engine-line';

/** In lower case. Keep the list short: every false hit costs the member a new ticket. */
const STALE_TICKET_FRAGMENTS = ['connect ticket expired'];
const HANDLER_EVERY_MS = 5_000;

export interface TicketRecovery {
  isTicketRefreshHeld(): boolean;
  refreshTicket(): void;
}

/** Notices that the service takes the running tunnel's ticket for too old. */
export function createStaleTicketWatch(ownRecovery?: () => TicketRecovery | null) {
  let handler: (() => void) | null = null;
  let handledAt = -Infinity;

  return {
    observe({ level, text }: EngineLine): void {
      if (level > WARN_LEVEL || text.includes(MEMBER_RT_DENIED_LITERAL)) return;
      const words = text.toLowerCase();
      if (!STALE_TICKET_FRAGMENTS.some((fragment) => words.includes(fragment))) return;
      const recovery = ownRecovery?.();
      const refresh = handler ?? recovery?.refreshTicket;
      const now = Date.now();
      if (!refresh || isWithin(HANDLER_EVERY_MS, handledAt, now) || recovery?.isTicketRefreshHeld()) return;
      handledAt = now;
      quietly(refresh, undefined);
    },

    setMemberStaleTicketHandler(next: (() => void) | null): void {
      handler = next;
    },
  };
}
