import { asText } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getMemberTicketConfig, negotiateMemberTicketVersion } from '@/utils/member-api';
import { callAsMember, dataOf, refusalOf } from './call';
import { MemberConnectError, withMemberBoRetryHint } from './error';
import {
  classifyMemberTicketMarginSource,
  resolveMemberTicketRefreshBeforeMs,
  type MemberTicketMarginSource,
} from './margin';

/** How the service wants tickets to be asked for and renewed. */
export interface TicketTerms {
  version: number;
  refreshBeforeMs: number;
  marginSource: MemberTicketMarginSource;
  nodesEndpoint: string | null;
  ticketEndpoint: string | null;
}

export async function readTicketTerms(): Promise<TicketTerms> {
  const reply = await callAsMember(getMemberTicketConfig);
  const config = dataOf(reply);
  if (!config) throw withMemberBoRetryHint(refusalOf(reply, 'TICKET_CONFIG_FAILED', 'TICKET_CONFIG'), reply.data);
  const choice = negotiateMemberTicketVersion(config);
  if (!choice.ok) throw new MemberConnectError(choice.errorCode, reply.httpStatus);

  const { refreshBeforeExpirySeconds: raw, nodesEndpoint, ticketEndpoint } = config;
  const marginSource = classifyMemberTicketMarginSource(raw);
  const refreshBeforeMs = resolveMemberTicketRefreshBeforeMs(raw);
  if (raw != null && marginSource !== 'server') {
    logApp('warn', 'member_ticket_refresh_before_rejected', { raw, fallbackMs: refreshBeforeMs });
  }
  return {
    version: choice.version,
    refreshBeforeMs,
    marginSource,
    nodesEndpoint: asText(nodesEndpoint),
    ticketEndpoint: asText(ticketEndpoint),
  };
}
