import { asRecord, asText, errorMessage, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { MEMBER_TICKET_VERSION_MIN } from '@/utils/member-api';
import { isCnSimEnabled } from '@/utils/backend/build-flavour';
import { MemberConnectError } from './error';
import { extractV3TicketExpiresAt, parseTicketExpiresAt } from './expiry';
import { adaptMemberV3Ticket, type AdaptedTicket } from './v3/adapt';
import { portOf } from './v3/fields';

/** What a ticket says of the way to its node. */
export interface TicketLine {
  server: string;
  port: number;
  token: string;
  nodeConfigJson: string | null;
  expiresAt: number | null;
}

function lineOfV2(ticket: JsonRecord, httpStatus: number): TicketLine {
  const profile = asRecord(ticket['profile']);
  const { token, expired } = asRecord(ticket['profileSession']) ?? {};
  const [server, sessionToken] = [asText(profile?.['server']), asText(token)];
  if (!server || !sessionToken) throw new MemberConnectError('MEMBER_TICKET_V2_INCOMPLETE', httpStatus);
  const port = portOf(profile?.['serverPort']);
  return { server, port, token: sessionToken, nodeConfigJson: null, expiresAt: parseTicketExpiresAt(expired) };
}

function adapt(ticket: JsonRecord, httpStatus: number): AdaptedTicket {
  try {
    return adaptMemberV3Ticket(ticket);
  } catch (error) {
    throw new MemberConnectError(errorMessage(error) || 'MEMBER_V3_ADAPT_FAILED', httpStatus);
  }
}

export function lineOfTicket(ticket: JsonRecord, version: number, httpStatus: number): TicketLine {
  if (version === MEMBER_TICKET_VERSION_MIN) return lineOfV2(ticket, httpStatus);
  const { server, serverPort: port, token, hasSk6, nodeConfigJson, notes } = adapt(ticket, httpStatus);
  logApp('info', 'member v3 ticket 已攤平', { ...notes, hasSk6, cnSim: isCnSimEnabled() });
  return { server, port, token, nodeConfigJson, expiresAt: extractV3TicketExpiresAt(ticket) };
}
