import { randomBytes, randomUUID } from 'node:crypto';
import * as s from 'superstruct';
import { QUICK_LOGIN_SECRET_PREFIX } from '@/settings/quick-login';
import { refusal, success, type Handler, type Routes } from '../exchange';
import { DAY, isoTime, SECOND, type World } from '../world';
import { deviceId } from './device-id';
import { failed, REFUSALS } from './refusals';
import { ROUTES } from './routes';
import { withoutBearer, type Sessions } from './sessions';
import type { User } from './users';

const CREDENTIAL_LIFE_MS = 90 * DAY;
const STORAGE_STRATEGY = 'android_keystore_manual_auth';
const CAPABILITY = { supported: true, version: 1, rotation: 'rolling_single_use' };

const device = { deviceId, platform: s.literal('android') };
const issueRequest = s.object({ ...device, storageStrategy: s.literal(STORAGE_STRATEGY) });
const redeemRequest = s.object({ ...device, credentialId: s.string(), secret: s.string() });
const revokeRequest = s.object({ credentialId: s.string(), deviceId });

/** What lets one device into an account without the password. */
interface Credential {
  credentialId: string;
  user: User;
  deviceId: string;
  generation: number;
  /** Of this generation: the only one that is good. */
  secret: string;
  expiresAt: number;
}

/** Credentials for a quick sign-in. Each secret is good for one use, which gives its successor. */
export function createQuickLogin({ now }: World, sessions: Sessions) {
  /** Switched off, the backend has none of these routes. */
  const config = { isOffered: true };
  const live = new Map<string, Credential>();
  const spent = new Set<string>();

  function handOut(owner: Omit<Credential, 'secret' | 'expiresAt'>) {
    const { credentialId, generation } = owner;
    const secret = QUICK_LOGIN_SECRET_PREFIX + randomBytes(32).toString('hex');
    const expiresAt = now() + CREDENTIAL_LIFE_MS;
    live.set(credentialId, { ...owner, secret, expiresAt });
    const storageStrategy = STORAGE_STRATEGY;
    return { version: 1, credentialId, secret, generation, expiresAt: isoTime(expiresAt), storageStrategy };
  }

  const issue = sessions.user(({ body }, { user }) => {
    if (!s.is(body, issueRequest)) return REFUSALS.malformed;
    if (user.passwordHash === null) return failed(403, 'QUICK_LOGIN_NOT_ALLOWED');
    return success(handOut({ credentialId: randomUUID(), user, deviceId: body.deviceId, generation: 0 }));
  });

  const redeem: Handler = ({ body, header }) => {
    if (!s.is(body, redeemRequest)) return REFUSALS.malformed;
    if (spent.has(body.secret)) {
      // Two parties have held this secret, and nobody can tell which is the owner.
      live.delete(body.credentialId);
      return REFUSALS.quickLoginReplay;
    }
    const held = live.get(body.credentialId);
    const isRight = held?.secret === body.secret && held.deviceId === body.deviceId;
    if (!isRight || held.expiresAt <= now() || held.user.status !== 'active') return REFUSALS.quickLoginInvalid;
    spent.add(held.secret);
    return success({
      ...sessions.open(held.user, { brand: header('x-brand') ?? '', deviceId: held.deviceId }),
      expiresIn: sessions.terms.lifeMs / SECOND,
      credential: handOut({ ...held, generation: held.generation + 1 }),
    });
  };

  const revoke = sessions.user(({ body }, session) => {
    if (!s.is(body, revokeRequest)) return REFUSALS.malformed;
    const held = live.get(body.credentialId);
    if (held && held.deviceId !== body.deviceId) return REFUSALS.malformed;
    // Whoever uses the device next may revoke what the user before him left on it.
    const isAllowed = !held || held.user === session.user || held.deviceId === session.deviceId;
    if (!isAllowed) return failed(403, 'QUICK_LOGIN_NOT_ALLOWED');
    live.delete(body.credentialId);
    return success(null);
  });

  const offered = (handle: Handler): Handler => (request) => (config.isOffered ? handle(request) : refusal('NOT_FOUND'));

  const routes: Routes = {
    [ROUTES.quickCapability]: offered(withoutBearer(() => success(CAPABILITY))),
    [ROUTES.quickIssue]: offered(issue),
    [ROUTES.quickRedeem]: offered(withoutBearer(redeem)),
    [ROUTES.quickRevoke]: offered(revoke),
  };

  return {
    routes,
    config,
    /** The credentials that would still let somebody in, oldest first. */
    live: (): readonly Credential[] => [...live.values()],
    /** Somebody else has used every credential: the secrets that the devices hold are replays. */
    useElsewhere(): void {
      for (const held of [...live.values()]) {
        spent.add(held.secret);
        handOut({ ...held, generation: held.generation + 1 });
      }
    },
  };
}
