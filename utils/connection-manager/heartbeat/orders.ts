/*
 * Carries out what a heartbeat reply asks for: ending the connection, storing preferred addresses,
 * announcing a changed node and sending logs. `followOrders` takes them in that order, and one
 * reply may hold several. The listeners in `hooks` do the work that belongs to the connection's
 * owner, while storage, sign-out and log reports are called directly.
 */
import { heartbeatDisconnectDisplayText } from '@/utils/backend/message';
import { asFiniteNumber, asText, type JsonRecord } from '@/utils/common/check';
import { DEVICE_SESSION_REVOKED, handleDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import type { HeartbeatReply } from './request';
import { savePreferredIPs, setLastSeenHy2RotatedAt } from './stored';
import type { HeartbeatHooks } from './types';

function endConnection(order: NonNullable<HeartbeatReply['disconnect']>, hooks: HeartbeatHooks): void {
  // A revoked session leads to the sign-out alone, without `onForceDisconnect`.
  if (order.errorCode === DEVICE_SESSION_REVOKED) {
    void handleDeviceSessionRevoked('heartbeat');
    return;
  }
  const message = heartbeatDisconnectDisplayText(order, 'heartbeat_disconnect');
  logApp('warn', '服務端要求斷線', { message, errorCode: order.errorCode });
  hooks.onForceDisconnect?.(message);
}

/** The following heartbeats for the node echo the time, which tells the backend that the notice arrived. */
async function handleNodeRefresh(sent: JsonRecord, hooks: HeartbeatHooks): Promise<void> {
  const [nodeId, rotatedAt] = [asFiniteNumber(sent['nodeId']), asText(sent['rotatedAt'])];
  // Both values are needed, since the time is stored under its node.
  if (nodeId === null || rotatedAt === null) return logApp('error', '處理 nodeRefresh 失敗', sent);
  const notice = { nodeId, rotatedAt, reason: asText(sent['reason']) };
  // Stored before the listener runs, so the echo goes out even if that listener fails.
  await setLastSeenHy2RotatedAt(nodeId, rotatedAt);
  try {
    await hooks.onNodeRefresh?.(notice);
  } catch (error) {
    // Caught here so that a failing listener does not keep `followOrders` from the log request.
    logApp('warn', 'onNodeRefresh callback 執行失敗', error);
  }
  logApp('info', '收到節點 config refresh', notice);
}

function sendLogs(requestId: string): void {
  // The report logs its own failure.
  reportLogs('admin_request', { requestId, fullSession: true, vpnStatus: 'connected' }).catch(() => undefined);
}

/** Does what the backend asks for in the reply to a heartbeat. */
export async function followOrders(reply: HeartbeatReply, hooks: HeartbeatHooks): Promise<void> {
  const { disconnect, preferredIPs, nodeRefresh, logRequestId } = reply;
  if (disconnect) endConnection(disconnect, hooks);
  // An empty list leaves the stored addresses untouched.
  if (preferredIPs.length > 0) void savePreferredIPs(preferredIPs);
  if (nodeRefresh) await handleNodeRefresh(nodeRefresh, hooks);
  // Waits for the node listener above to settle, but not for the report itself.
  if (logRequestId) sendLogs(logRequestId);
}
