import { randomUUID } from 'node:crypto';
import * as s from 'superstruct';
import { DEVELOPMENT_PLAIN_BRAND } from '@/settings/development';
import { success, type Handler, type Reply, type Routes, type ServiceRequest } from '../exchange';
import { bearerOf, createTokenMint } from '../tokens';
import { HOUR, type World } from '../world';
import { REFUSALS } from './refusals';
import { ROUTES } from './routes';
import type { User } from './users';

/** One sign-in. */
interface Session {
  id: string;
  user: User;
  brand: string;
  /** The device that it is bound to; null when the sign-in named none. */
  deviceId: string | null;
  /** The only one that is good. */
  refreshToken: string;
  isRevoked: boolean;
}

type UserHandler = (request: ServiceRequest, session: Session) => Reply | Promise<Reply>;

const namesRefreshToken = s.object({ refreshToken: s.nonempty(s.string()) });

/** A handler for the ways into an account, which are asked without an access token. */
export const withoutBearer =
  (handle: Handler): Handler =>
  (request) =>
    request.header('authorization') === null ? handle(request) : REFUSALS.malformed;

/** Sign-ins, their tokens, and who may call in a user's name. */
export function createSessions(world: World) {
  const mint = createTokenMint(world);
  /** How access tokens are made from now on. Tests may change it. */
  const terms = { lifeMs: HOUR, namesUserId: true };
  const spent = new Set<string>();
  let sessions: Session[] = [];
  let replays = 0;
  let lastSerial = 0;
  let oldestSerial = 0;

  /** A new pair. Its refresh token replaces the one before. */
  function renew(session: Session) {
    const { user, brand } = session;
    spent.add(session.refreshToken);
    session.refreshToken = randomUUID();
    const claims = {
      ...(terms.namesUserId && { userId: user.id }),
      username: user.username,
      isAnonymous: user.passwordHash === null,
      brand,
      canAccessVless: user.canAccessVless,
      tier: { id: 1, name: user.tierName, level: 1 },
      session: session.id,
      serial: ++lastSerial,
    };
    return { token: mint.sign(claims, terms.lifeMs), refreshToken: session.refreshToken };
  }

  function open(user: User, { brand = DEVELOPMENT_PLAIN_BRAND, deviceId = null }: Partial<Session> = {}) {
    const session = { id: randomUUID(), user, brand, deviceId, refreshToken: randomUUID(), isRevoked: false };
    sessions.push(session);
    return renew(session);
  }

  function sessionOf(request: ServiceRequest): Session | undefined {
    const claims = mint.read(bearerOf(request));
    return claims && Number(claims['serial']) >= oldestSerial
      ? sessions.find(({ id }) => id === claims['session'])
      : undefined;
  }

  /** A handler for signed-in users only. */
  function user(handle: UserHandler): Handler {
    return (request) => {
      const session = sessionOf(request);
      if (!session) return REFUSALS.tokenInvalid;
      return session.isRevoked ? REFUSALS.sessionRevoked : handle(request, session);
    };
  }

  const end = (isMeant: (session: Session) => boolean) => void (sessions = sessions.filter((one) => !isMeant(one)));

  const revoke = (isMeant: (session: Session) => boolean) =>
    sessions.filter(isMeant).forEach((session) => void (session.isRevoked = true));

  const routes: Routes = {
    [ROUTES.refresh]: withoutBearer(({ body }) => {
      if (!s.is(body, namesRefreshToken)) return REFUSALS.malformed;
      const { refreshToken } = body;
      if (spent.has(refreshToken)) replays += 1;
      const session = sessions.find((one) => one.refreshToken === refreshToken);
      if (session?.user.status !== 'active') return REFUSALS.tokenInvalid;
      return session.isRevoked ? REFUSALS.sessionRevoked : success(renew(session));
    }),

    [ROUTES.logout]: ({ body }) => {
      if (!s.is(body, namesRefreshToken)) return REFUSALS.malformed;
      end((one) => one.refreshToken === body.refreshToken);
      return success(null);
    },
  };

  return {
    routes,
    terms,
    open,
    renew,
    sessionOf,
    user,
    /** The backend forgets these sign-ins: their tokens are refused like any unknown ones. */
    end,
    /** The sign-ins that the backend knows, oldest first. */
    all: (): readonly Session[] => sessions,
    /** How often a refresh token came back after its one use. */
    replays: () => replays,
    /** Every access token given out so far counts as expired from now on. */
    expireAccessTokens: () => void (oldestSerial = lastSerial + 1),
    /** These sign-ins are told with their next request that their device was removed. */
    revoke,
    revokeAll: () => revoke(() => true),
  };
}

export type Sessions = ReturnType<typeof createSessions>;
