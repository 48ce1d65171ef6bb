import { errorMessage, type JsonRecord } from '@/utils/common/check';
import { systemClock, type Clock } from '@/utils/common/clock';
import { startDeadline, type Deadline } from '@/utils/common/deadline';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { logApp } from '@/utils/logger';
import { postMemberDisconnect } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { isConnectionRef, originOf, readLastTicket, storeLastTicket, type LastTicket } from './last-ticket';

export const VPN635_MARKER = '[VPN635] member.disconnect';
export const MEMBER_DISCONNECT_TIMEOUT_MS = 4_000;

/** Names the connects that a terminal close has ended. */
export interface TerminalClose {
  gen: number;
}

type Outcome = 'sent' | 'skip' | 'fail' | 'aborted';

function logNotice(outcome: Outcome, fields: JsonRecord): void {
  const level = outcome === 'fail' || outcome === 'aborted' ? 'warn' : 'info';
  logApp(level, VPN635_MARKER, { outcome, ...fields });
}

/**
 * Counts connects and terminal closes, so that work of an older connect can tell that it is no
 * longer wanted, and tells the service when a connection has ended: it allows only so many.
 */
export function createMemberSession(clock: Clock = systemClock) {
  let generation = 0;
  let terminalCloses = 0;
  let isConnecting = false;
  let lastTicket: LastTicket | null = null;
  let noticeInFlight: Deadline | null = null;

  function keep(ticket: LastTicket | null): void {
    lastTicket = ticket;
    storeLastTicket(ticket);
  }

  /** Returns the count of terminal closes so far; a ticket that comes after the next one is an orphan. */
  function noteMemberConnectStart(): number {
    generation += 1;
    isConnecting = true;
    noticeInFlight?.cancel();
    return terminalCloses;
  }

  function noteMemberTerminalClose(): TerminalClose {
    terminalCloses += 1;
    isConnecting = false;
    return { gen: generation };
  }

  function noteMemberTicketIssued(
    nodeId: number,
    endpoint?: string | null,
    closesAtStart?: number,
    connectionRef?: unknown,
  ): void {
    const ref = isConnectionRef(connectionRef) ? connectionRef : undefined;
    if (typeof connectionRef === 'string' && ref === undefined) {
      logNotice('skip', { reason: 'ticket', why: 'ref_rejected', node_id: nodeId });
    }
    const isOrphan = closesAtStart !== undefined && closesAtStart !== terminalCloses;
    // The ticket of the newer connect takes its place.
    if (isOrphan && isConnecting) return;
    if (isOrphan && ref === undefined) {
      keep(null);
      logNotice('skip', { reason: 'orphan_ticket', why: 'no_ref', node_id: nodeId });
      return;
    }
    keep({ nodeId, base: originOf(endpoint), ref });
    if (isOrphan) void notifyMemberDisconnect('orphan_ticket');
  }

  /** The ticket to report; null, with the reason logged, when there is nothing to say. */
  async function findEndedTicket(reason: string, gen: number): Promise<LastTicket | null> {
    const skip = (why: string, ticket?: LastTicket): null => {
      logNotice('skip', { reason, why, ...(ticket && { node_id: ticket.nodeId }) });
      return null;
    };
    if (!lastTicket) {
      const stored = await readLastTicket();
      if (stored && !lastTicket && generation === gen) {
        if (stored.ref === undefined) {
          keep(null);
          return skip('no_ref', stored);
        }
        lastTicket = stored;
      }
    }
    return lastTicket ?? skip('no_node');
  }

  async function send(reason: string, ticket: LastTicket, deviceId: string): Promise<void> {
    const { nodeId, base, ref } = ticket;
    const notice = startDeadline(MEMBER_DISCONNECT_TIMEOUT_MS, undefined, clock);
    const { signal } = notice;
    noticeInFlight = notice;
    const details = { deviceId, nodeId, platform: 'Android', base, connectionRef: ref, signal };
    const reply = await callWithMemberAuth((token) => postMemberDisconnect(token, details)).finally(() => {
      notice.end();
      if (noticeInFlight === notice) noticeInFlight = null;
    });

    const about = { reason, node_id: nodeId, has_ref: ref !== undefined };
    if (reply.ok) return logNotice('sent', { ...about, aborted_late: signal.aborted });
    if (reply.errorCode === 'NO_MEMBER_TOKEN') return logNotice('skip', { reason, why: 'no_token', node_id: nodeId });
    if (notice.timedOut) return logNotice('fail', { ...about, code: 'TIMEOUT' });
    if (signal.aborted) {
      // A newer connect had the right of way; a later notice can still tell of this connection.
      if (!lastTicket && ref !== undefined) keep(ticket);
      return logNotice('aborted', about);
    }
    logNotice('fail', { ...about, http_status: reply.httpStatus, code: reply.errorCode });
  }

  async function notify(reason: string, gen: number): Promise<void> {
    const ticket = await findEndedTicket(reason, gen);
    if (!ticket) return;
    const deviceId = await getDeviceFingerprint();
    const overtakenBy = generation !== gen ? 'new_connect' : lastTicket !== ticket ? 'superseded' : null;
    if (overtakenBy) return logNotice('skip', { reason, why: overtakenBy, node_id: ticket.nodeId });
    keep(null);
    await send(reason, ticket, deviceId);
  }

  /** Tells the service that the last connection has ended. Without a close of its own the call counts as one. */
  async function notifyMemberDisconnect(reason: string, close?: TerminalClose): Promise<void> {
    const ended = close ?? (reason === 'orphan_ticket' ? { gen: generation } : noteMemberTerminalClose());
    try {
      await notify(reason, ended.gen);
    } catch (error) {
      logNotice('fail', { reason, code: 'EXCEPTION', msg: errorMessage(error) });
    }
  }

  return {
    noteMemberConnectStart,
    memberConnectGen: (): number => generation,
    /** Whether neither a terminal close nor a newer connect came since these two were read. */
    memberTicketRetryStillWanted: (closes: number, gen: number): boolean =>
      closes === terminalCloses && gen === generation,
    noteMemberTicketIssued,
    noteMemberTerminalClose,
    notifyMemberDisconnect,
  };
}

export const {
  noteMemberConnectStart,
  memberConnectGen,
  memberTicketRetryStillWanted,
  noteMemberTicketIssued,
  noteMemberTerminalClose,
  notifyMemberDisconnect,
} = createMemberSession();
