/*
 * Gathers the token readers for the rest of the app and adds those that tell whose token it is.
 * They parse the payload anew on each call, and answer null when it cannot be read or the claim is
 * of no use.
 */
import { asFiniteNumber } from '@/utils/common/check';
import { firstPresent, toNumber } from './claims';
import { parseJwtPayload } from './payload';

export { applyAmneziawgUserClaims, DEFAULT_CLIENT_AMNEZIAWG_CLAIMS, extractAmneziawgClaims } from './amneziawg';
export type { ClientAmneziawgClaims } from './amneziawg';
export { parseJwtPayload } from './payload';
export { DEFAULT_CLIENT_PERMISSIONS, extractClientPermissions } from './permissions';
export type { ClientPermissions } from './permissions';
export { computeJwtRemainingSec, getTokenExp, isTokenExpiredNow } from './token-life';

export function getUserIdFromToken(token: string): number | null {
  const claims = parseJwtPayload(token);
  // The first claim present decides: a userId of '12ab' gives 12, while an object there gives null
  // even if id holds a number.
  return claims && toNumber(firstPresent(claims, ['userId', 'user_id', 'id', 'sub']));
}

/** The account that a member's access token stands for. */
export function memberAccountOf(token: string | null): number | null {
  return token === null ? null : asFiniteNumber(parseJwtPayload(token)?.['memberAccountId']);
}

/** The name under which an account's records are stored. */
export function memberAccountTag(token: string | null): string | null {
  // Compared with null, not by truthiness, so that account 0 would still get its tag, m0.
  const account = memberAccountOf(token);
  return account === null ? null : `m${account}`;
}
