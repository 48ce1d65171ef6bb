/*
 * Sends one heartbeat and turns the loosely typed answer into a `HeartbeatReply`. Fields that are
 * absent or of the wrong type become null, so the callers need not check the raw data, except for
 * `nodeRefresh`, which is passed on as it came. Failures and timeouts reject, while an ended
 * connection yields null.
 */
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asFiniteNumber, asRecord, asText, asTextOrNumber, type JsonRecord } from '@/utils/common/check';
import { unlessAborted, wallTimeout } from '@/utils/common/deadline';
import type { ConnectionContext } from '../device';
import { getLastSeenHy2RotatedAt, readPreferredIPs, type PreferredIp } from './stored';
import type { QuotaInfo } from './types';

const HEARTBEAT_WALL_TIMEOUT_MS = 15_000;

export interface HeartbeatReply {
  quotaInfo: QuotaInfo;
  /** Set when the backend orders the connection to end. */
  disconnect: { message: string | null; errorCode: string | null } | null;
  preferredIPs: PreferredIp[];
  /**
   * Only known to be a record. Its fields are checked when the order is followed.
   */
  nodeRefresh: JsonRecord | null;
  logRequestId: string | null;
}

function readQuota(data: JsonRecord): QuotaInfo {
  // A limit of 0, or one that is no number, means none: `dailyTrafficMb` 500 limits the plan, 0
  // does not.
  const isSet = (limit: unknown) => (asFiniteNumber(limit) ?? 0) > 0;
  return {
    remainingTrafficMb: asFiniteNumber(data['remainingTrafficMb']),
    remainingDurationMinutes: asFiniteNumber(data['remainingDurationMinutes']),
    isLimited: isSet(data['dailyTrafficMb']) || isSet(data['sessionDurationMinutes']) || data['grantLimited'] === true,
  };
}

function readReply(data: JsonRecord): HeartbeatReply {
  // Counts only if `action` is "disconnect". A message on its own ends nothing.
  const order = { message: asText(data['message']), errorCode: asText(data['errorCode']) };
  return {
    quotaInfo: readQuota(data),
    disconnect: data['action'] === 'disconnect' ? order : null,
    preferredIPs: readPreferredIPs(data['preferredIPs']),
    nodeRefresh: asRecord(data['nodeRefresh']),
    logRequestId: asTextOrNumber(asRecord(data['requestLogs'])?.['requestId'])?.toString() ?? null,
  };
}

/** Resolves to null when the reply has no data, and as soon as the signal aborts. */
export async function requestHeartbeat(
  context: ConnectionContext,
  trafficBytes: number,
  signal: AbortSignal,
): Promise<HeartbeatReply | null> {
  const lastSeenHy2RotatedAt = await getLastSeenHy2RotatedAt(context.nodeId);
  // The connection may have ended during the read from storage, and then no request may go out for
  // it.
  if (signal.aborted) return null;
  // Whole bytes are sent: 104857600.4 becomes 104857600. The rotation time is left out of the body
  // when none is stored.
  const body = { ...context, trafficBytes: Math.round(trafficBytes), ...(lastSeenHy2RotatedAt && { lastSeenHy2RotatedAt }) };
  // The signal goes to the request and also to the wait for it, so the caller is released as soon
  // as the connection ends.
  const reply = unlessAborted(apiFetch(apiRoutes[ROUTE_KEYS.heartbeatRoute], body, { silent: true, signal }), signal);
  const data = asRecord(await wallTimeout(reply, HEARTBEAT_WALL_TIMEOUT_MS, 'heartbeat-api'));
  return data && readReply(data);
}
