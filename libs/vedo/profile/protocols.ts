import {
  ANYTLS_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  TROJAN_OUTBOUND_TYPE,
} from '@/settings/engine';
import { asFiniteNumber, asList, asRecord, textOrEmpty, type JsonRecord } from '@/utils/common/check';
import type { ClientPermissions } from '@/utils/credentials/jwt';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { orNothing, textList, trimmed } from './config-values';
import { dialable, isLoopbackEndpointAddress, normalizePortNumber, serverName } from './endpoint';

/** One leg of a node as the native builder reads it. */
export interface ProtocolEntry {
  type: string;
  tag: string;
  server?: string | undefined;
  port: number;
  [member: string]: unknown;
}

/** The names of application protocols that a leg offers, or none. */
export function normalizeProtocolAlpn(alpn: unknown, type: string): string[] | undefined {
  const names = textList(typeof alpn === 'string' ? [alpn] : alpn);
  if (names.length === 0) return undefined;
  if (type === HYSTERIA2_OUTBOUND_TYPE) {
    return names.every((name) => name.toLowerCase().startsWith('h3')) ? names : undefined;
  }
  // Offered alone, "h2" gives the leg away among browsers, which always offer both.
  return names.length === 1 && names[0] === 'h2' ? ['h2', 'http/1.1'] : names;
}

function realityDest(value: unknown) {
  const dest = asRecord(value) ?? {};
  const server = serverName(dest.server);
  if (!server) return undefined;
  const type = dest.type === 'no-ticket' || dest.type === 'with-ticket' ? dest.type : undefined;
  return { server, port: normalizePortNumber(dest.port, undefined), type };
}

/** Hysteria2 legs go out only once they are published and obfuscated. */
export function admitHysteria2(leg: JsonRecord): boolean {
  const obfs = asRecord(leg.obfs);
  const isObfuscated = obfs?.type === 'salamander' && trimmed(obfs.password) !== undefined;
  const admitted = isObfuscated ? 'published' : 'missing_salamander_obfs';
  const reason = leg.productionVisible === true ? admitted : 'not_production_visible';
  fireMarker('vpn441-hy2-admission', {
    decision: reason === 'published' ? 'include' : 'exclude',
    reason,
    proof: orNothing(asRecord(leg.productionProof) ?? {}) ? 'present' : 'absent',
    node_id: typeof leg.nodeId === 'number' ? leg.nodeId : undefined,
  });
  return reason === 'published';
}

const aboveZero = (value: unknown) => {
  const rate = asFiniteNumber(value);
  return rate !== null && rate > 0 ? rate : undefined;
};

/** How a Hysteria2 leg disguises itself, hops between ports and paces its sending. */
export function hysteria2Tuning(leg: JsonRecord) {
  const obfs = asRecord(leg.obfs) ?? {};
  const { server_ports: ports } = leg;
  return {
    obfs: { type: trimmed(obfs.type), password: trimmed(obfs.password) },
    server_ports: Array.isArray(ports) || typeof ports === 'string' ? ports : undefined,
    hop_interval: trimmed(leg.hop_interval),
    up_mbps: aboveZero(leg.up_mbps),
    down_mbps: aboveZero(leg.down_mbps),
  };
}

const hysteria2Members = (leg: JsonRecord) => ({
  ...hysteria2Tuning(leg),
  productionVisible: true,
  productionProof: orNothing({ ...asRecord(leg.productionProof) }),
});

/** The members beyond those that every leg has; null for a leg that does not go out. */
function ownMembers(type: string, leg: JsonRecord): JsonRecord | null {
  const sni = serverName(leg.sni) ?? '';
  const priority = ['normal', 'last-resort'].find((name) => name === trimmed(leg.priority));
  const password = textOrEmpty(leg.password);
  const alpn = normalizeProtocolAlpn(leg.alpn, type);
  switch (type) {
    case ANYTLS_OUTBOUND_TYPE:
      return { password, sni, priority };
    case TROJAN_OUTBOUND_TYPE:
      return { password, sni, alpn, priority };
    case REALITY_PROTOCOL_TYPE:
      return {
        uuid: textOrEmpty(leg.uuid),
        sni,
        public_key: textOrEmpty(leg.public_key),
        short_id: textOrEmpty(leg.short_id),
        flow: trimmed(leg.flow),
        dest: realityDest(leg.dest),
        priority,
      };
    case HYSTERIA2_OUTBOUND_TYPE:
      return admitHysteria2(leg) ? { password, sni, alpn, priority, ...hysteria2Members(leg) } : null;
    default:
      return null;
  }
}

/** The legs of a node's configuration that the native builder can use, in their order. */
export function compactProtocolConfigs(protocols: unknown): ProtocolEntry[] {
  return asList(protocols).flatMap((element) => {
    const leg = asRecord(element) ?? {};
    const type = trimmed(leg.type);
    const port = normalizePortNumber(leg.port, null);
    const members = type !== undefined && port !== null ? ownMembers(type, leg) : null;
    if (type === undefined || port === null || !members) return [];
    const address = leg.server ?? leg.domain ?? leg.host;
    const server = dialable(address, port, { allowLoopback: isLoopbackEndpointAddress(address) }) ?? undefined;
    return [{ type, tag: trimmed(leg.tag) ?? 'proto', server, port, ...members }];
  });
}

/** Leaves out the legs that the member's plan does not allow. A token that says nothing allows all. */
export function filterProtocolConfigsByPermission<E extends JsonRecord>(
  entries: readonly E[],
  permissions: Pick<ClientPermissions, 'canAccessVless'> | null,
  { nodeId, brand }: { nodeId?: unknown; brand?: unknown },
): readonly E[] {
  if (permissions?.canAccessVless !== false) return entries;
  const isDenied = ({ type }: E) => [REALITY_PROTOCOL_TYPE, 'vless'].includes(trimmed(type) ?? '');
  const dropped = entries.filter(isDenied);
  if (dropped.length === 0) return entries;
  logApp('warn', '[ACL] dropped protocol from config — tier denies vless access', {
    reason: 'tier_denies_vless',
    droppedCount: dropped.length,
    droppedTags: dropped.map(({ tag }) => (typeof tag === 'string' ? tag : '(no-tag)')),
    permissions: { canAccessVless: false },
    nodeId,
    brand,
    hint: 'BO may have emitted vless-reality despite tier.canAccessVless=false',
  });
  return entries.filter((entry) => !isDenied(entry));
}
