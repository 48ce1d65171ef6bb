/*
 * Checks what the token readers make of claims that are missing, oddly typed or named in different
 * ways. Each case packs claims into a token with makeJwt and runs the public functions on it, so
 * payload parsing is covered along with the conversions. The tables mostly hold cases in which two
 * claims compete or a value lies on a limit.
 */
import { makeJwt } from '@/tests/fixtures/jwt';
import {
  applyAmneziawgUserClaims,
  DEFAULT_CLIENT_PERMISSIONS,
  extractAmneziawgClaims,
  extractClientPermissions,
  getUserIdFromToken,
  parseJwtPayload,
} from '.';

test('reads the claims as UTF-8 and refuses what carries none', () => {
  const claims = { tierName: '黃金方案 🚀', note: '??>>~~' };
  expect(parseJwtPayload(makeJwt(claims))).toEqual(claims);
  // Too few or too many parts, an undecodable payload, and payloads that are no JSON object all
  // have to end in null and not in an exception.
  const refused = ['a.b', 'a.b.c.d', 'a.%%%%.c', 'a.YWJj.c', makeJwt(null), makeJwt([1])];
  expect(refused.map(parseJwtPayload)).toEqual(refused.map(() => null));
  expect(extractClientPermissions('a.b')).toEqual(DEFAULT_CLIENT_PERMISSIONS);
});

// A null userId is passed over for user_id, but an unusable one still decides, which is why the
// object gives null although id is 3.
test.each([
  [{ userId: '42' }, 42],
  [{ userId: null, user_id: 7 }, 7],
  [{ userId: '12ab', id: 3 }, 12],
  [{ userId: {}, id: 3 }, null],
  [{ sub: 'abc' }, null],
])('takes the user id of %j', (claims, id) => {
  expect(getUserIdFromToken(makeJwt(claims))).toBe(id);
});

const noTier = { id: null, name: null, level: null };

// An unusable first name blocks later spellings, so 'yes' gives null. Brands differ: a list
// without usable text falls back to brand. An empty tier object hides tierId, while a tier that is
// a text lets the flat claims count. The time 1_000_000_000_000 lies exactly on the limit and
// stays as it is.
test.each([
  [{ canAccessVless: 'yes', can_access_vless: true }, { canAccessVless: null }],
  [{ can_access_vless: '1' }, { canAccessVless: true }],
  [{ vlessAccess: 0 }, { canAccessVless: false }],
  [{ allowedBrands: [], brand: ' veltrane ' }, { allowedBrands: ['veltrane'] }],
  [{ allowedBrands: [' ', 5] }, { allowedBrands: null }],
  [{ allowed_brands: [' a ', 5, 'b'], brand: 'c' }, { allowedBrands: ['a', 'b'] }],
  [{ tier: {}, tierId: 3 }, { tier: noTier }],
  [{ tier: { tierId: '3', name: ' Gold ', level: 2 } }, { tier: { id: 3, name: 'Gold', level: 2 } }],
  [{ tier: 'gold', tier_level: 2 }, { tier: { ...noTier, level: 2 } }],
  [{ tierExpiresAt: 1_700_000_000 }, { tierExpiresAt: 1_700_000_000_000 }],
  [{ tierExpiresAt: 1_000_000_000_000 }, { tierExpiresAt: 1_000_000_000_000 }],
  [{ tier_expires_at: '2026-01-02T03:04:05Z' }, { tierExpiresAt: Date.UTC(2026, 0, 2, 3, 4, 5) }],
  [{ tierExpiredAt: 'soon' }, { tierExpiresAt: null }],
])('reads the permissions of %j', (claims, expected) => {
  // Spreading over the defaults also demands that every permission the case does not name stays
  // null.
  expect(extractClientPermissions(makeJwt(claims))).toEqual({ ...DEFAULT_CLIENT_PERMISSIONS, ...expected });
});

test("puts a member's AmneziaWG keys into copies of the outbounds", () => {
  const peers = [{ host: 'a' }, 'odd'];
  // The padded type must match after trimming yet keep its spaces in the copy, and the entry
  // without peers must gain an empty list.
  const outbounds = [{ type: ' amneziawg ', peers }, { type: 'amneziawg' }, { type: 'direct' }, 5];
  const token = makeJwt({ awPrivateKey: ' key ', aw_local_addresses: ['10.0.0.2/32'], awPsk: 'psk' });
  const claims = extractAmneziawgClaims(token);
  const keys = { private_key: 'key', local_addresses: ['10.0.0.2/32'] };
  expect(applyAmneziawgUserClaims(outbounds, claims)).toEqual([
    { type: ' amneziawg ', ...keys, peers: [{ host: 'a', presharedKey: 'psk', preshared_key: 'psk' }, 'odd'] },
    { type: 'amneziawg', ...keys, peers: [] },
    { type: 'direct' },
    5,
  ]);
  expect(outbounds[1]).toEqual({ type: 'amneziawg' });
  // The addresses are missing, so the psk is dropped too and the very same array comes back.
  const incomplete = extractAmneziawgClaims(makeJwt({ awPrivateKey: 'key', awPsk: 'psk' }));
  expect(applyAmneziawgUserClaims(outbounds, incomplete)).toBe(outbounds);
});
