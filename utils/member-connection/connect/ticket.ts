import { appInfo } from '@/platform/app-info';
import type { JsonRecord } from '@/utils/common/check';
import { sleep, type Clock } from '@/utils/common/clock';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { logApp } from '@/utils/logger';
import { assertMemberTicketVersion, issueMemberTicket } from '@/utils/member-api';
import { memberTicketRetryStillWanted, noteMemberTicketIssued } from '@/utils/member-connection/session';
import { callAsMember, dataOf } from './call';
import type { MemberConnectTarget } from './choose-node';
import { MemberConnectError } from './error';
import { refuseTicket } from './refused-ticket';
import { retryMemberTicket } from './retry';

const PLATFORM_NAMES: ReadonlyMap<string, string> = new Map([
  ['ios', 'iOS'],
  ['macos', 'macOS'],
  ['windows', 'Windows'],
]);

/** The service's name for a platform. */
export function mapMemberPlatform(platform: string): string {
  return PLATFORM_NAMES.get(platform) ?? 'Android';
}

interface TicketOrder {
  target: MemberConnectTarget;
  /** The node that was chosen. */
  nodeId: number;
  endpoint: string | null;
  version: number;
  userStart: boolean;
  /** How many terminal closes and connects there were when this connect began. */
  closesAtStart: number;
  gen: number;
}

interface IssuedTicket {
  ticket: JsonRecord;
  httpStatus: number;
}

/** Gets the ticket for one node. A connect that is no longer wanted stops asking. */
export async function obtainTicket(order: TicketOrder, clock: Clock): Promise<IssuedTicket> {
  const { target, nodeId, endpoint, version, userStart, closesAtStart, gen } = order;
  const deviceId = await getDeviceFingerprint();
  const request = { nodeId, platform: mapMemberPlatform(appInfo.platform), deviceId, endpoint, version };
  const issue = () => callAsMember((token) => issueMemberTicket(token, request));
  const tries = await retryMemberTicket(await issue(), issue, {
    sleep: (ms) => sleep(ms, clock),
    stillWanted: () => memberTicketRetryStillWanted(closesAtStart, gen),
    onRetry: (code, waitMs, tryNumber) =>
      logApp('info', `[VPN635] ticket_retry code=${code} wait_ms=${waitMs} try=${tryNumber}`),
  });
  const ticket = dataOf(tries.res);
  if (!ticket) throw refuseTicket(target, nodeId, tries, { userStart, now: clock.now() });

  // Recorded whatever it contains: the service counts a connection from here on.
  noteMemberTicketIssued(nodeId, endpoint, closesAtStart, ticket['connectionRef']);
  const { httpStatus } = tries.res;
  const mismatch = assertMemberTicketVersion(version, ticket);
  if (mismatch) throw new MemberConnectError(mismatch, httpStatus);
  return { ticket, httpStatus };
}
