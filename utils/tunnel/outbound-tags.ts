import {
  SK6_ANYTLS_TAG,
  SK6_DIRECT_TAG,
  SK6_SHADOWTLS_TAG,
  SK6_WS_CDN_TAG,
  VLESS_BACKUP_TAG_PREFIX,
  VLESS_GE_TAG_PREFIX,
  VLESS_NODE_TAG_PREFIX,
  VLESS_POOL_TAG_PREFIX,
} from '@/settings/engine';

/** The names under which the app speaks of a leg, whatever tag the profile gave it. */
const SUB_OUTBOUND_CANONICAL_NAMES = {
  sk6Direct: 'sk6-direct',
  sk6WsCdn: 'sk6-ws-cdn',
  sk6Anytls: 'sk6-anytls',
  sk6Shadowtls: 'sk6-shadowtls',
  vlessFb: 'vless-fb',
  vlessReality: 'vless-reality',
  vlessIp: 'vless-ip',
  vlessWorker: 'vless-worker',
  vlessBackup: 'vless-backup',
} as const;

export type SubOutboundCanonicalNames = typeof SUB_OUTBOUND_CANONICAL_NAMES;
type CanonicalSubOutbound = SubOutboundCanonicalNames[keyof SubOutboundCanonicalNames];
type ProtocolFamily = 'sk6' | 'vless' | 'vless-reality' | 'trojan' | 'hysteria2';

export const getSubOutboundCanonicalNames = (): SubOutboundCanonicalNames => SUB_OUTBOUND_CANONICAL_NAMES;

const EXACT_TAGS = new Map<string, CanonicalSubOutbound>([
  [SK6_DIRECT_TAG, 'sk6-direct'],
  [SK6_WS_CDN_TAG, 'sk6-ws-cdn'],
  [SK6_ANYTLS_TAG, 'sk6-anytls'],
  [SK6_SHADOWTLS_TAG, 'sk6-shadowtls'],
]);
const VLESS_PREFIXES = [VLESS_GE_TAG_PREFIX, VLESS_NODE_TAG_PREFIX, VLESS_BACKUP_TAG_PREFIX, VLESS_POOL_TAG_PREFIX];

/** The leg that an outbound's tag stands for; null for tags that name no single leg. */
export function tagToCanonicalSubOutbound(tag: string | null | undefined): CanonicalSubOutbound | null {
  const text = (tag ?? '').trim();
  const exact = EXACT_TAGS.get(text);
  if (exact) return exact;
  if (text.startsWith(`${SK6_ANYTLS_TAG}-`)) return 'sk6-anytls';
  return VLESS_PREFIXES.some((prefix) => text.startsWith(prefix)) ? 'vless-fb' : null;
}

const FAMILY_PATTERNS: readonly (readonly [ProtocolFamily, RegExp])[] = [
  ['vless-reality', /^reality-/],
  ['trojan', /^trojan(-|$)/],
  ['hysteria2', /^(hysteria2|hy2)(-|$)/],
];

export function mapTagToProtocolFamily(tag: string | null | undefined): ProtocolFamily | null {
  const canonical = tagToCanonicalSubOutbound(tag);
  if (canonical) return canonical === 'vless-fb' ? 'vless' : 'sk6';
  const text = (tag ?? '').trim();
  return FAMILY_PATTERNS.find(([, pattern]) => pattern.test(text))?.[0] ?? null;
}

/** Stands in a report for the leg of a tunnel whose engine has not named one yet. */
export const subOutboundUnknownFor = (family: string): string =>
  family === 'vless' ? 'vless:unknown-suboutbound' : 'sk6:unknown-suboutbound';
