import { isTicketDenyError } from '@/utils/backend/message';
import { unlessAborted } from '@/utils/common/deadline';
import { guarded } from '@/utils/common/guarded';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { resolveContext, withPlatform, type ConnectionContext } from '../device';
import { letDisconnectReportsArrive } from '../device-reports';
import { asDeviceLimitError, isAccountMissingError } from '../refusals';
import { readConnectTicket, ticketExpiryMs, type ConnectTicket } from './connect-ticket';
import { InflightTicketCall } from './inflight';
import { requestTicket } from './request';
import { recordIssuedTicketSnapshot } from './snapshot';

interface TicketOrder {
  userId: number;
  nodeId: number;
  isHeldByCaptivePortal: ((detail: string) => boolean) | null;
  freshenToken(): Promise<unknown>;
  /** Called while the call can still be aborted, so that no disconnect slips in before it. */
  onIssued(context: ConnectionContext): void;
}

function noteIssued(nodeId: number, { expiresAt, ttlSeconds }: ConnectTicket): void {
  const snapshot = { nodeId, issuedAtMs: Date.now(), expiresAtMs: ticketExpiryMs(expiresAt), ttlSec: ttlSeconds };
  fireMarker('sprint55-ticket-lifecycle', {
    phase: 'issue',
    issue_seq: recordIssuedTicketSnapshot(snapshot),
    ticket_node_id: nodeId,
    selected_node_id: nodeId,
    node_match: null,
    node_match_source: 'bound_to_current',
    ticket_ttl_sec: ttlSeconds,
    ticket_remaining_sec: null,
    issued_ms_ago: null,
    snapshot_age_ms: 0,
    reconnect_state: null,
    value_source: 'fresh_issue_constant',
  });
}

function logFailure(error: unknown): void {
  if (isTicketDenyError(error)) {
    const { httpStatus, denyReason, serverMsg, aclSnapshot } = error;
    logApp('warn', '[TicketDeny] connect ticket 403 — BO 結構化拒絕', { httpStatus, denyReason, serverMsg, aclSnapshot });
    return;
  }
  if (isAccountMissingError(error)) logApp('warn', 'connect ticket 遇到 stale token，交由呼叫端重新登入');
  logApp('error', 'connect ticket 簽出失敗', error);
}

export async function issueTicket(order: TicketOrder): Promise<ConnectTicket> {
  const call = new InflightTicketCall();
  try {
    if (guarded(() => order.isHeldByCaptivePortal?.('issue_connect_ticket'))) {
      throw new Error('connect ticket blocked by captive portal gate');
    }
    await unlessAborted(Promise.all([order.freshenToken(), letDisconnectReportsArrive()]), call.signal);
    const context = await resolveContext(order.userId, order.nodeId);
    const data = await requestTicket(context, call);
    call.throwIfAborted();
    const ticket = readConnectTicket(data);
    noteIssued(context.nodeId, ticket);
    order.onIssued(context);
    const { expiresAt, ttlSeconds } = ticket;
    logApp('log', 'connect ticket 已簽出', { ...withPlatform(context), expiresAt, ttlSeconds });
    return ticket;
  } catch (error) {
    const deviceLimit = asDeviceLimitError(error);
    if (deviceLimit) throw deviceLimit;
    logFailure(error);
    throw error;
  } finally {
    call.end();
  }
}
