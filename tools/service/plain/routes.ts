/*
 * Joins a method and a path into the keys under which the handlers are registered, so handlers and
 * tests name a route alike. Most paths come from the development settings. The ticket path is the
 * connect path with whatever follows its last slash replaced by 'ticket', so it moves along with
 * it.
 */
import { DEVELOPMENT_ROUTES as PATHS } from '@/settings/development';

const QUICK_LOGIN = '/api/auth/quick-login';

/** By these names a test sets its faults and reads what came in. */
export const ROUTES = {
  anonymous: `POST ${PATHS.a}`,
  refresh: `POST ${PATHS.b}`,
  login: `POST ${PATHS.c}`,
  logout: `POST ${PATHS.d}`,
  upgrade: `PUT ${PATHS.e}`,
  nodes: `GET ${PATHS.f}`,
  kick: `POST ${PATHS.g}`,
  addPushToken: `POST ${PATHS.i}`,
  removePushToken: `DELETE ${PATHS.i}`,
  tier: `GET ${PATHS.m}`,
  ticket: `POST ${PATHS.p.replace(/[^/]*$/, 'ticket')}`,
  connect: `POST ${PATHS.p}`,
  disconnect: `POST ${PATHS.q}`,
  heartbeat: `POST ${PATHS.s}`,
  userInfo: `POST ${PATHS.t}`,
  changePassword: `POST ${PATHS.v}`,
  nodeHealth: 'POST /api/client/node-health-event',
  rotateConfig: 'POST /api/client/vpn-config-rotate',
  quickCapability: `GET ${QUICK_LOGIN}/capability`,
  quickIssue: `POST ${QUICK_LOGIN}/issue`,
  quickRedeem: `POST ${QUICK_LOGIN}/redeem`,
  quickRevoke: `POST ${QUICK_LOGIN}/revoke`,
} as const;
