import type { EngineHost } from './host';
import { keep } from './kept';
import type { TicketStub } from './ticket';

type Refusal = 'expired' | 'denied';

interface Standing {
  /** Of the running tunnel. */
  ticket: TicketStub | null;
  since: number;
  isDenied: boolean;
  /** Summed over the tunnels before it. */
  expiredBeforeMs: number;
}

const NO_TUNNEL: Standing = { ticket: null, since: 0, isDenied: false, expiredBeforeMs: 0 };

/** Whether the node lets the running tunnel's traffic through. */
export function createAdmission({ clock, session, isAdmitted }: EngineHost) {
  const standing = keep(session, 'veltrane.engine.admission', NO_TUNNEL);

  function expiredTicketMs(): number {
    const { ticket, since, expiredBeforeMs } = standing.now;
    return expiredBeforeMs + (ticket ? Math.max(0, clock.now() - Math.max(ticket.expiresAt, since)) : 0);
  }

  return {
    expiredTicketMs,

    /** From now on the tunnel runs on this ticket, or on none. */
    present(ticket: TicketStub | null): void {
      standing.change({ ticket, since: clock.now(), isDenied: false, expiredBeforeMs: expiredTicketMs() });
    },

    /** Asks the service. Without an answer the last one stands. */
    async check(): Promise<void> {
      const { ticket } = standing.now;
      const answer = ticket && (await isAdmitted(ticket.id));
      if (answer !== null && ticket === standing.now.ticket) standing.change({ isDenied: !answer });
    },

    refusal(): Refusal | null {
      const { ticket, isDenied } = standing.now;
      if (ticket && ticket.expiresAt <= clock.now()) return 'expired';
      return isDenied ? 'denied' : null;
    },
  };
}
