/*
 * Handles signing in by password or by device fingerprint, turning an anonymous account into a
 * named one, and the account's push token. Each handler checks the shape of the request first,
 * then the account, and only then opens a session or changes the user. Users are changed in place,
 * so sessions that hold the same object see the new values. A null passwordHash is what marks an
 * account as anonymous.
 */
import * as s from 'superstruct';
import { success, type Reply, type Routes, type ServiceRequest } from '../exchange';
import { hashPassword, isPassword } from '../passwords';
import { deviceId } from './device-id';
import { declined, REFUSALS } from './refusals';
import { ROUTES } from './routes';
import { withoutBearer, type Sessions } from './sessions';
import type { User, Users } from './users';

const text = s.nonempty(s.string());
const android = s.literal('android');
const credentials = { username: text, password: text };

/**
 * object() refuses unknown keys, so deviceId and platform come together or not at all; a body with
 * just one of them matches neither form.
 */
const login = s.union([
  s.object({ brand: text, ...credentials }),
  s.object({ brand: text, ...credentials, deviceId, platform: android }),
]);
const anonymousLogin = s.object({ brand: text, deviceFingerprint: text, platform: android });
/**
 * All three fields are required, but only the token is kept on the user.
 */
const pushToken = s.object({ pushToken: text, deviceId: text, platform: android });

const TRIAL: Partial<User> = { tierName: '免費試用', dailyTrafficMb: 200, maxDevices: 1 };

const TERMINATED = {
  missing: REFUSALS.accountMissing,
  suspended: REFUSALS.accountSuspended,
  banned: REFUSALS.accountBanned,
};

/** What an account that has ended is told; null for one that lives. */
export const terminated = ({ status }: User): Reply | null => (status === 'active' ? null : TERMINATED[status]);

const recordOf = ({ id, username, passwordHash }: User) => ({ id, username, isAnonymous: passwordHash === null });

const namesOwnBrand = ({ body, header }: ServiceRequest) => body['brand'] === header('x-brand');

/** The ways into an account, and what it tells of itself. */
export function accountRoutes(users: Users, sessions: Sessions): Routes {
  return {
    [ROUTES.login]: withoutBearer((request) => {
      const { body } = request;
      if (!s.is(body, login) || !namesOwnBrand(request)) return REFUSALS.malformed;
      const user = users.find(body.username);
      // An unknown name, an account without a password and a wrong password get the same words, so
      // the reply does not tell which names exist.
      if (!user?.passwordHash || !isPassword(body.password, user.passwordHash)) return declined('帳號或密碼錯誤');
      const binding = { brand: body.brand, deviceId: 'deviceId' in body ? body.deviceId : null };
      // Asked after the password, so only someone who knows it learns that the account has ended.
      // The ?? also keeps an ended account from getting a session.
      return terminated(user) ?? success({ ...sessions.open(user, binding), user: recordOf(user) });
    }),

    [ROUTES.anonymous]: withoutBearer((request) => {
      const { body } = request;
      if (!s.is(body, anonymousLogin) || !namesOwnBrand(request)) return REFUSALS.malformed;
      const { deviceFingerprint: fingerprint, brand } = body;
      const known = users.ofFingerprint(fingerprint);
      // A missing account gives up its fingerprint, so the lookup below finds nobody and a new
      // trial account is added. Suspended and banned accounts keep theirs and are refused, so
      // signing in again does not get the device a fresh trial.
      if (known?.status === 'missing') known.fingerprint = null;
      const user = users.ofFingerprint(fingerprint) ?? users.add({ ...TRIAL, fingerprint });
      return terminated(user) ?? success({ ...sessions.open(user, { brand }), user: recordOf(user) });
    }),

    [ROUTES.upgrade]: sessions.user(({ body }, session) => {
      if (!s.is(body, s.object(credentials))) return REFUSALS.malformed;
      if (session.user.passwordHash !== null) return declined('此帳號已是正式帳號');
      if (users.find(body.username)) return declined('此帳號已被使用');
      // Without the fingerprint, a later anonymous sign-in from the same device gets a new trial
      // account instead of this one.
      const named = { username: body.username, passwordHash: hashPassword(body.password), fingerprint: null };
      // Keeps the user's id and everything else the account holds.
      Object.assign(session.user, named);
      return success(sessions.renew(session));
    }),

    [ROUTES.userInfo]: sessions.user(({ bytes }, { user }) =>
      bytes.length > 0 ? REFUSALS.malformed : success(recordOf(user)),
    ),

    [ROUTES.addPushToken]: sessions.user(({ body }, { user }) => {
      if (!s.is(body, pushToken)) return REFUSALS.malformed;
      user.pushToken = body.pushToken;
      return success(null);
    }),

    [ROUTES.removePushToken]: sessions.user(({ bytes }, { user }) => {
      // Takes no input: even a single byte of body is refused, and the token stays.
      if (bytes.length > 0) return REFUSALS.malformed;
      user.pushToken = null;
      return success(null);
    }),
  };
}
