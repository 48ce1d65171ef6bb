import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { request } from './request';
import type { MemberApiResult } from './result';
import { MEMBER_TICKET_VERSION_MAX, MEMBER_TICKET_VERSION_MIN } from './ticket-version';

interface MemberTicketRequest {
  nodeId: number;
  platform: string;
  /** This device's fingerprint unless given. */
  deviceId?: string;
  /** A path or an absolute URL that the service named. */
  endpoint?: string | null;
  version?: number;
}

interface MemberDisconnect {
  deviceId: string;
  nodeId: number;
  platform: string;
  /** The service's reference of the connection that ended. */
  connectionRef?: string | null;
  /** Origin of the ticket endpoint when that was an absolute URL. */
  base?: string | null;
  signal?: AbortSignal;
}

export function getMemberTicketConfig(token: string): Promise<MemberApiResult> {
  const options = { token, ticketVersion: MEMBER_TICKET_VERSION_MAX, memberTicketRetry: true };
  return request('GET', '/api/v1/member/ticket-config', options);
}

export function getMemberNodes(
  token: string,
  endpoint: string | null | undefined,
  version: number,
): Promise<MemberApiResult> {
  const options = { token, ticketVersion: version, memberTicketRetry: true };
  return request('GET', endpoint || '/api/v1/member/nodes', options);
}

export async function issueMemberTicket(token: string, ticket: MemberTicketRequest): Promise<MemberApiResult> {
  const { nodeId, platform, endpoint, version = MEMBER_TICKET_VERSION_MIN } = ticket;
  const deviceId = ticket.deviceId ?? (await getDeviceFingerprint());
  return request('POST', endpoint || '/api/connection/ticket', {
    token,
    ticketVersion: version,
    body: { deviceId, nodeId, platform },
    memberTicketRetry: true,
  });
}

export function postMemberDisconnect(token: string, disconnect: MemberDisconnect): Promise<MemberApiResult> {
  const { deviceId, nodeId, platform, connectionRef, base, signal } = disconnect;
  return request('POST', '/api/connection/disconnect', {
    token,
    body: { deviceId, nodeId, platform, ...(connectionRef && { connectionRef }) },
    ...(base && { base }),
    ...(signal && { signal }),
  });
}
