/*
 * Gives out connect tickets and keeps the list of present devices in step with them. A report
 * passes the session check, then the body check with its user id match. For a ticket or a connect
 * it then passes `refusalOf`, and the device is entered as present before the answer is built.
 * Disconnect and kick take a device off that list again, and a kick also revokes its sessions. The
 * session store settles who is asking, while `presence` settles how many places are taken.
 */
import { randomBytes } from 'node:crypto';
import * as s from 'superstruct';
import { writeToken } from '@/platform/simulated/ticket';
import { success, type Reply, type Routes } from '../exchange';
import { HOUR, SECOND, type World } from '../world';
import { deviceId } from './device-id';
import { isTrafficUsedUp } from './heartbeats';
import type { PlainNodes } from './nodes';
import type { Presences } from './presence';
import { declined, denied, deviceLimit, REFUSALS } from './refusals';
import { ROUTES } from './routes';
import type { Sessions } from './sessions';
import type { User } from './users';

const report = s.object({ userId: s.integer(), deviceId, nodeId: s.integer(), platform: s.literal('android') });
type Report = s.Infer<typeof report>;

const PROTOCOLS = ['sk6', 'trojan', 'hysteria2'];
const VLESS_PROTOCOLS = ['vless', 'vless-reality'];

/** Connect tickets, and the reports by which a device takes and frees its place. */
export function createPlainTickets({ now }: World, sessions: Sessions, nodes: PlainNodes, presence: Presences) {
  /** How tickets are given out from now on. Tests may change it. */
  const terms = { lifeMs: 6 * HOUR };
  const issued: { nodeId: number; token: string }[] = [];

  // The first check that fails decides the reply, so an inactive account hears of that before its
  // node is looked up, and the device limit comes last. Null means admitted.
  function refusalOf(user: User, asked: Report): Reply | null {
    if (user.status === 'missing') return REFUSALS.accountMissing;
    if (user.status !== 'active') return denied('ACCOUNT_SUSPENDED');
    const { canAccessVless, maxDevices } = user;
    const { nodeId } = asked;
    // An unknown id leaves `nodeType` undefined, which the next line turns into a refusal.
    const { nodeType } = nodes.list.find(({ id }) => id === nodeId) ?? {};
    if (!nodeType) return denied('NODE_UNAVAILABLE', { nodeId });
    if (nodeType === 'vless' && !canAccessVless) {
      return denied('ACL_VLESS_NOT_ALLOWED', { nodeId, nodeType, canAccessVless });
    }
    if (isTrafficUsedUp(user)) return REFUSALS.quotaExceeded;
    // The asking device is left out, so one that is already present can ask again at the limit.
    // With `maxDevices` 2, one other device gives 1 < 2 and passes; two others are refused.
    const others = presence.all().filter((one) => one.user === user && one.deviceId !== asked.deviceId);
    if (others.length < maxDevices) return null;
    const activeDevices = others.map(({ deviceId: id, platform, connectedAt }) => ({ deviceId: id, platform, connectedAt }));
    return deviceLimit(maxDevices, activeDevices);
  }

  function newTicket(user: User, nodeId: number) {
    const stub = { id: randomBytes(6).toString('hex'), expiresAt: now() + terms.lifeMs };
    const token = writeToken(stub, randomBytes(24).toString('base64url'));
    issued.push({ nodeId, token });
    // The ticket itself holds milliseconds. Rounding down keeps the reply from naming a later
    // expiry than the ticket has.
    const expiresAt = Math.floor(stub.expiresAt / SECOND);
    return {
      expiresAt,
      ttlSeconds: terms.lifeMs / SECOND,
      profileSession: { token, expired: expiresAt },
      allowedProtocols: user.canAccessVless ? [...PROTOCOLS, ...VLESS_PROTOCOLS] : PROTOCOLS,
    };
  }

  const reported = (handle: (user: User, asked: Report) => Reply) =>
    sessions.user(({ body }, { user }) =>
      s.is(body, report) && body.userId === user.id ? handle(user, body) : REFUSALS.malformed,
    );

  const admitted = (answer: (user: User, nodeId: number) => unknown) =>
    reported((user, asked) => {
      const refusal = refusalOf(user, asked);
      if (refusal) return refusal;
      presence.enter(user, asked.nodeId, asked.deviceId);
      return success(answer(user, asked.nodeId));
    });

  const routes: Routes = {
    [ROUTES.ticket]: admitted(newTicket),
    [ROUTES.connect]: admitted(() => null),

    [ROUTES.disconnect]: reported((user, asked) => {
      presence.leave(user, asked.deviceId);
      return success(null);
    }),

    [ROUTES.kick]: sessions.user(({ body }, { user }) => {
      if (!s.is(body, s.object({ deviceId }))) return REFUSALS.malformed;
      if (!presence.find(user, body.deviceId)) return declined('裝置不在線');
      presence.kick(user, body.deviceId);
      // A device may name itself: this request still succeeds, but its own session is revoked
      // afterwards.
      sessions.revoke((one) => one.user === user && one.deviceId === body.deviceId);
      return success(null);
    }),
  };

  /** `issued` holds every ticket given out, oldest first. */
  return { routes, terms, issued };
}
