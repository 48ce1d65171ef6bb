/*
 * Answers a device's heartbeat with what is left of its traffic and connection time, and with an
 * order to disconnect once either has run out. A beat must pass the checks of body, account, kick
 * and connection before its traffic is counted, so a refused one adds nothing. The count goes to
 * the user, whom all his devices share, while the last total stays with the device. Members queued
 * by orderNext are laid over successful replies.
 */
import * as s from 'superstruct';
import type { JsonRecord } from '@/utils/common/check';
import { success, type Routes } from '../exchange';
import { MINUTE, type World } from '../world';
import { terminated } from './accounts';
import { deviceId } from './device-id';
import type { Presence, Presences } from './presence';
import { REFUSALS } from './refusals';
import { ROUTES } from './routes';
import type { Sessions } from './sessions';
import type { User } from './users';

const MB = 1024 * 1024;

const heartbeat = s.object({
  userId: s.integer(),
  deviceId,
  nodeId: s.integer(),
  trafficBytes: s.min(s.integer(), 0),
  lastSeenHy2RotatedAt: s.optional(s.nonempty(s.string())),
});

/** What a heartbeat's reply may order. */
export const ORDERS = {
  disconnect: (message?: string) => ({ action: 'disconnect', message }),
  quotaExceeded: { action: 'disconnect', errorCode: 'QUOTA_EXCEEDED' },
  sessionRevoked: { action: 'disconnect', errorCode: 'DEVICE_SESSION_REVOKED' },
  preferredIPs: (...addresses: string[]) => ({ preferredIPs: addresses.map((address) => ({ address, port: 443 })) }),
  nodeRefresh: (nodeId: number, rotatedAt: string) => ({ nodeRefresh: { nodeId, rotatedAt, reason: 'hy2_rotation' } }),
  requestLogs: (requestId: string) => ({ requestLogs: { requestId } }),
};

/**
 * A quota of 0 means no limit, and reaching it exactly counts as used up: 500 of 500 MB is the
 * end.
 */
export const isTrafficUsedUp = ({ dailyTrafficMb, usedTrafficMb }: User) =>
  dailyTrafficMb > 0 && usedTrafficMb >= dailyTrafficMb;

/**
 * Heartbeats carry running totals, so the difference is what counts: 100 MB and then 300 add 200,
 * but 300 and then 50 add 50.
 */
function countTraffic(device: Presence, trafficBytes: number): void {
  // A total below the last one is that of a new tunnel.
  const added = trafficBytes >= device.trafficBytes ? trafficBytes - device.trafficBytes : trafficBytes;
  device.user.usedTrafficMb += added / MB;
  device.trafficBytes = trafficBytes;
}

function trafficLeft(user: User): JsonRecord {
  const { dailyTrafficMb, usedTrafficMb } = user;
  if (dailyTrafficMb === 0) return {};
  const remainingTrafficMb = Math.max(0, dailyTrafficMb - usedTrafficMb);
  return { dailyTrafficMb, remainingTrafficMb, ...(isTrafficUsedUp(user) && ORDERS.quotaExceeded) };
}

function timeLeft({ sessionDurationMinutes }: User, connectedMs: number): JsonRecord {
  if (sessionDurationMinutes === 0) return {};
  // Time runs from the device's connectedAt: 30 minutes allowed and 20 connected leave 10, and the
  // floor keeps a late beat from showing less than 0.
  const remainingDurationMinutes = Math.max(0, sessionDurationMinutes - connectedMs / MINUTE);
  const order = remainingDurationMinutes === 0 && ORDERS.disconnect('本次連線時間已達上限');
  return { sessionDurationMinutes, remainingDurationMinutes, ...order };
}

/** Counts what a connected device has used, and tells it what is left. */
export function createHeartbeats({ now }: World, sessions: Sessions, presence: Presences) {
  const orders: JsonRecord[] = [];

  const routes: Routes = {
    [ROUTES.heartbeat]: sessions.user(({ body }, { user }) => {
      if (!s.is(body, heartbeat) || body.userId !== user.id) return REFUSALS.malformed;
      const ended = terminated(user);
      if (ended) return ended;
      // This must come before the lookup: a kick also removes the presence, so the device would
      // otherwise hear that its connection is missing.
      if (presence.wasKicked(body.deviceId)) return success(ORDERS.disconnect('此裝置已被其他裝置登出連線'));
      const device = presence.find(user, body.deviceId);
      if (!device) return REFUSALS.connectionNotFound;
      device.nodeId = body.nodeId;
      countTraffic(device, body.trafficBytes);
      // When both limits are reached, the quota's errorCode stays and the time limit's message
      // joins it.
      const left = { ...trafficLeft(user), ...timeLeft(user, now() - device.connectedAt) };
      // Leaving frees the place, and this is decided before a queued order is added, so a
      // disconnect from orderNext leaves the device connected here.
      if (left['action'] === 'disconnect') presence.leave(user, body.deviceId);
      return success({ ...left, ...orders.shift() });
    }),
  };

  return {
    routes,
    /** Lays these members over the next replies, one record each. */
    orderNext: (...next: JsonRecord[]): void => void orders.push(...next),
  };
}
