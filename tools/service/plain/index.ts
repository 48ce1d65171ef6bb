/**
 * The backend of brands without member sign-in; a test finds it at `service.state.plain`.
 *
 *   service.faults.set(ROUTES.ticket, { ...denied('TIER_EXPIRED'), times: 1 });
 *   plain.presence.fill(plain.users.named('plain'));         // the next ticket meets the device limit
 *   plain.heartbeats.orderNext(ORDERS.disconnect('維護中'));
 *   plain.users.named('daily').usedTrafficMb = 500;
 *   plain.presence.all();                                    // who is connected, and where
 */
import type { World } from '../world';
import { accountRoutes } from './accounts';
import { createHeartbeats } from './heartbeats';
import { createPlainNodes } from './nodes';
import { passwordChangeRoutes } from './password-change';
import { createPresence } from './presence';
import { createQuickLogin } from './quick-login';
import { createSessions } from './sessions';
import { createPlainTickets } from './tickets';
import { createUpkeep } from './upkeep';
import { createUsers } from './users';

export { ORDERS } from './heartbeats';
export { declined, denied, deviceLimit, failed, REFUSALS } from './refusals';
export { ROUTES } from './routes';
export { SEEDED_USERS, type SeededUser } from './users';

/**
 * Builds one backend whose parts share the same world and the same stores. Sessions, nodes and
 * presence come before the parts that take them as arguments, so a sign-in ended in one is ended
 * for the others. Each call makes its stores anew.
 */
export function createPlainLane(world: World) {
  const users = createUsers();
  const sessions = createSessions(world);
  const nodes = createPlainNodes(world);
  const presence = createPresence(world);
  const tickets = createPlainTickets(world, sessions, nodes, presence);
  const heartbeats = createHeartbeats(world, sessions, presence);
  const upkeep = createUpkeep(world, sessions);
  const quickLogin = createQuickLogin(world, sessions);

  // One flat table from method and path to handler. If two parts claimed the same key, the later
  // spread would win without an error.
  const routes = {
    ...accountRoutes(users, sessions),
    ...passwordChangeRoutes(sessions),
    ...sessions.routes,
    ...tickets.routes,
    ...heartbeats.routes,
    ...upkeep.routes,
    ...quickLogin.routes,
  };

  // The parts go out beside the routes so that a test can change the state that the handlers read,
  // such as presence or a user's traffic. Of upkeep, just its healthEvents are handed on.
  return { routes, users, sessions, nodes, presence, tickets, heartbeats, quickLogin, healthEvents: upkeep.healthEvents };
}

export type PlainLane = ReturnType<typeof createPlainLane>;
