import { randomUUID } from 'node:crypto';
import type { World } from '../world';
import type { User } from './users';

/** A device that the backend counts as connected. */
export interface Presence {
  user: User;
  deviceId: string;
  platform: string;
  nodeId: number;
  connectedAt: number;
  /** The total that its last heartbeat named. */
  trafficBytes: number;
}

/** Who is connected. A device holds one place, whichever node it last named. */
export function createPresence({ now }: World) {
  let all: Presence[] = [];
  const kicked = new Set<string>();
  const find = (user: User, deviceId: string) => all.find((one) => one.user === user && one.deviceId === deviceId);

  /** Without a device's id it is some other phone of the user. */
  function enter(user: User, nodeId: number, deviceId = `android-${randomUUID()}`): Presence {
    kicked.delete(deviceId);
    const known = find(user, deviceId);
    if (known) return Object.assign(known, { nodeId });
    const presence = { user, deviceId, platform: 'android', nodeId, connectedAt: now(), trafficBytes: 0 };
    all = [...all, presence];
    return presence;
  }

  function leave(user: User, deviceId: string): void {
    const presence = find(user, deviceId);
    all = all.filter((one) => one !== presence);
  }

  return {
    find,
    enter,
    leave,
    /** Oldest first. */
    all: (): readonly Presence[] => all,
    /** Other phones of the user take all places that are free. */
    fill(user: User, nodeId = 202): void {
      while (all.filter((one) => one.user === user).length < user.maxDevices) enter(user, nodeId);
    },
    kick(user: User, deviceId: string): void {
      leave(user, deviceId);
      kicked.add(deviceId);
    },
    wasKicked: (deviceId: string) => kicked.has(deviceId),
  };
}

export type Presences = ReturnType<typeof createPresence>;
