/*
 * Serves the change of password for a signed-in user. The checks run from the request's form
 * through the sign-in to the passwords, and nothing is written until the last has passed. Then the
 * hash is replaced, the account's other sessions end, and the asking one is renewed.
 */
import * as s from 'superstruct';
import { success, type Routes } from '../exchange';
import { hashPassword, isPassword } from '../passwords';
import { REFUSALS } from './refusals';
import { ROUTES } from './routes';
import type { Sessions } from './sessions';

const change = s.object({ currentPassword: s.string(), newPassword: s.string(), currentRefreshToken: s.string() });

function isGoodPassword(text: string): boolean {
  // Characters and bytes are limited separately: 25 characters of three bytes each pass the first
  // limit but make 75 bytes and fail.
  const fits = text.length >= 8 && text.length <= 64 && Buffer.byteLength(text) <= 72;
  // A lone surrogate does not survive the trip through UTF-8, so the last comparison refuses it.
  const isClean = text === text.trim() && !text.includes('\0') && Buffer.from(text).toString() === text;
  return fits && isClean && [/[A-Z]/, /[a-z]/, /\d/].every((kind) => kind.test(text));
}

/** A change keeps the sign-in that asks for it, with a new pair, and ends all others of the account. */
export function passwordChangeRoutes(sessions: Sessions): Routes {
  return {
    [ROUTES.changePassword]: sessions.user(({ body }, session) => {
      const { user } = session;
      if (!s.is(body, change)) return REFUSALS.malformed;
      if (user.passwordHash === null) return REFUSALS.passwordChangeNotAllowed;
      if (body.currentRefreshToken !== session.refreshToken) return REFUSALS.tokenInvalid;
      if (session.deviceId === null) return REFUSALS.reloginRequired;
      if (!isPassword(body.currentPassword, user.passwordHash)) return REFUSALS.currentPasswordIncorrect;
      if (body.newPassword === body.currentPassword) return REFUSALS.newPasswordSame;
      if (!isGoodPassword(body.newPassword)) return REFUSALS.newPasswordInvalid;
      user.passwordHash = hashPassword(body.newPassword);
      sessions.end((other) => other.user === user && other !== session);
      return success(sessions.renew(session));
    }),
  };
}
