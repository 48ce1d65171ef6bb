/*
 * Reads a member's AmneziaWG keys from a token and writes them into outbound configurations. The
 * claims pass from extractAmneziawgClaims to applyAmneziawgUserClaims as one object, in which a
 * null private key or address list means that there is nothing to apply. Neither function throws
 * for a token without claims: the result is then all null and the outbounds come back untouched.
 */
import { asTrimmedText, isRecord } from '@/utils/common/check';
import { firstPresent, toTextList } from './claims';
import { parseJwtPayload } from './payload';

/** A member's own keys for AmneziaWG; either complete or all null. */
export interface ClientAmneziawgClaims {
  privateKey: string | null;
  localAddresses: string[] | null;
  psk: string | null;
}

export const DEFAULT_CLIENT_AMNEZIAWG_CLAIMS: Readonly<ClientAmneziawgClaims> = {
  privateKey: null,
  localAddresses: null,
  psk: null,
};

export function extractAmneziawgClaims(token: string | null | undefined): ClientAmneziawgClaims {
  const claims = token ? parseJwtPayload(token) : null;
  if (!claims) return { ...DEFAULT_CLIENT_AMNEZIAWG_CLAIMS };
  const privateKey = asTrimmedText(firstPresent(claims, ['awPrivateKey', 'aw_private_key']));
  const localAddresses = toTextList(firstPresent(claims, ['awLocalAddresses', 'aw_local_addresses']));
  // A private key without addresses, or the reverse, is dropped together with any psk, so callers
  // never get half a set. The psk alone may be missing.
  if (privateKey === null || localAddresses === null) return { ...DEFAULT_CLIENT_AMNEZIAWG_CLAIMS };
  return { privateKey, localAddresses, psk: asTrimmedText(firstPresent(claims, ['awPsk', 'aw_psk'])) };
}

/** Puts the member's keys into every AmneziaWG outbound; the given list stays as it is. */
export function applyAmneziawgUserClaims(
  outbounds: readonly unknown[],
  { privateKey, localAddresses, psk }: ClientAmneziawgClaims,
): readonly unknown[] {
  // The same array is returned here, not a copy, so callers can tell by identity that nothing
  // changed.
  if (privateKey === null || localAddresses === null) return outbounds;
  // The shared key goes in under both spellings. Without one, the spread adds nothing and a peer
  // keeps the key it has.
  const sharedKey = psk === null ? {} : { presharedKey: psk, preshared_key: psk };
  return outbounds.map((outbound) => {
    if (!isRecord(outbound) || asTrimmedText(outbound['type']) !== 'amneziawg') return outbound;
    const peers: unknown[] = Array.isArray(outbound['peers']) ? outbound['peers'] : [];
    return {
      ...outbound,
      private_key: privateKey,
      local_addresses: [...localAddresses],
      peers: peers.map((peer) => (isRecord(peer) ? { ...peer, ...sharedKey } : peer)),
    };
  });
}
