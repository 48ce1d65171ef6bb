/*
 * Turns a member's token into the permissions of his plan. extractClientPermissions parses the
 * payload once and hands the claims to one reader for each kind of value; a reader that finds
 * nothing usable gives null, so one bad claim does not spoil the others. A token that is missing
 * or unreadable gives the same all-null result as one that says nothing.
 */
import { asFiniteNumber, asTrimmedText, isRecord, type JsonRecord } from '@/utils/common/check';
import { firstPresent, toBoolean, toNumber, toTextList } from './claims';
import { parseJwtPayload } from './payload';

interface ClientTier {
  id: number | null;
  name: string | null;
  level: number | null;
}

/** What a member's plan allows; null where the token says nothing. */
export interface ClientPermissions {
  /**
   * Null is not false: it means that the token gave no usable answer, and callers have to tell the
   * two apart.
   */
  canAccessVless: boolean | null;
  /**
   * Never an empty list: one without usable texts becomes null.
   */
  allowedBrands: string[] | null;
  tier: ClientTier | null;
  /** Milliseconds since the epoch. */
  tierExpiresAt: number | null;
}

export const DEFAULT_CLIENT_PERMISSIONS: Readonly<ClientPermissions> = {
  canAccessVless: null,
  allowedBrands: null,
  tier: null,
  tierExpiresAt: null,
};

/** Times below this are seconds, those from it on are milliseconds. */
const FIRST_MILLISECOND_TIME = 1_000_000_000_000;

function readBrands(claims: JsonRecord): string[] | null {
  const list = toTextList(firstPresent(claims, ['allowedBrands', 'allowed_brands']));
  // A list, once usable, wins over a single brand. An empty one does not count, so {
  // allowedBrands: [], brand: 'a' } gives ['a'].
  if (list) return list;
  const single = asTrimmedText(firstPresent(claims, ['brand', 'activeBrand', 'active_brand']));
  return single === null ? null : [single];
}

function readTier(claims: JsonRecord): ClientTier | null {
  const nested = claims['tier'];
  // A nested tier replaces the flat claims altogether, even when it is empty; the two are never
  // mixed. An empty one gives an object of three nulls, not null.
  if (isRecord(nested)) {
    return {
      id: toNumber(firstPresent(nested, ['id', 'tierId'])),
      name: asTrimmedText(firstPresent(nested, ['name', 'tierName'])),
      level: toNumber(firstPresent(nested, ['level', 'tierLevel'])),
    };
  }
  const flat = {
    id: toNumber(firstPresent(claims, ['tierId', 'tier_id'])),
    name: asTrimmedText(firstPresent(claims, ['tierName', 'tier_name'])),
    level: toNumber(firstPresent(claims, ['tierLevel', 'tier_level'])),
  };
  return flat.id === null && flat.name === null && flat.level === null ? null : flat;
}

function readTime(value: unknown): number | null {
  const text = asTrimmedText(value);
  // Date.parse gives NaN for a text that is no date, which asFiniteNumber turns into null.
  if (text !== null) return asFiniteNumber(Date.parse(text));
  const time = asFiniteNumber(value);
  // 1_700_000_000 is below the limit and becomes 1_700_000_000_000; a value on the limit is kept.
  return time !== null && time < FIRST_MILLISECOND_TIME ? time * 1000 : time;
}

export function extractClientPermissions(token: string | null | undefined): ClientPermissions {
  const claims = token ? parseJwtPayload(token) : null;
  if (!claims) return { ...DEFAULT_CLIENT_PERMISSIONS };
  return {
    canAccessVless: toBoolean(firstPresent(claims, ['canAccessVless', 'can_access_vless', 'vlessAccess'])),
    allowedBrands: readBrands(claims),
    tier: readTier(claims),
    tierExpiresAt: readTime(firstPresent(claims, ['tierExpiresAt', 'tier_expires_at', 'tierExpiredAt'])),
  };
}
