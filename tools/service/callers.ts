import type { Devices } from './devices';
import type { Handler, Reply, ServiceRequest } from './exchange';
import type { PlainLane } from './plain';

export type Lane = 'member' | 'plain';

/** Makes a handler for whoever is signed in: a member, or a user of a brand without members. */
export type SignedIn = (handle: (request: ServiceRequest, lane: Lane) => Reply) => Handler;

export function createSignedIn(devices: Devices, { sessions }: PlainLane): SignedIn {
  return (handle) => {
    const asMember = devices.member((request) => handle(request, 'member'));
    const asUser = sessions.user((request) => handle(request, 'plain'));
    return (request) => (sessions.sessionOf(request) ? asUser : asMember)(request);
  };
}
