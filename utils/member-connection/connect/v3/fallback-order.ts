import {
  ANYTLS_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  SK6_ANYTLS_TAG,
  SK6_DIRECT_TAG,
  SK6_OUTBOUND_TYPE,
  SK6_WS_CDN_TAG,
  SK6_WS_PROTOCOL,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';

/** The engine's name for each protocol of a ticket. */
const ENGINE_NAMES: ReadonlyMap<string, string> = new Map([
  [SK6_DIRECT_TAG, SK6_OUTBOUND_TYPE],
  [REALITY_PROTOCOL_TYPE, REALITY_PROTOCOL_TYPE],
  [TROJAN_OUTBOUND_TYPE, TROJAN_OUTBOUND_TYPE],
  [HYSTERIA2_OUTBOUND_TYPE, HYSTERIA2_OUTBOUND_TYPE],
  [SK6_ANYTLS_TAG, ANYTLS_OUTBOUND_TYPE],
  [SK6_WS_CDN_TAG, SK6_WS_PROTOCOL],
]);

export function translateFallbackOrder(protocols: readonly string[]): { known: string[]; unknown: string[] } {
  const known = protocols.flatMap((protocol) => ENGINE_NAMES.get(protocol) ?? []);
  return { known: [...new Set(known)], unknown: protocols.filter((protocol) => !ENGINE_NAMES.has(protocol)) };
}
