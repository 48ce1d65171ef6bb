import { HYSTERIA2_OUTBOUND_TYPE, REALITY_PROTOCOL_TYPE, TROJAN_OUTBOUND_TYPE } from '@/settings/engine';
import { GE_DEFAULT_ENDPOINT_HOST, GE_REALITY_DEFAULT_SERVER_NAME } from '@/settings/in-process-profile';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { trimmed } from '../../profile/config-values';
import { parseGoogleEgressTierOutbound, type parseGoogleEgressTiers } from '../../profile/egress-tiers';
import { withOwnTags, type Outbound } from '../outbound';
import { utls } from '../tls';

export const DATACENTER_KINDS = ['reality', 'trojan', 'hysteria2'] as const;
export type DatacenterKind = (typeof DATACENTER_KINDS)[number];

type Leg = NonNullable<ReturnType<typeof parseGoogleEgressTierOutbound>>;

export const isOfKind = ({ tag }: Outbound, kind: DatacenterKind): boolean => tag.startsWith(`${kind}-ge-`);

export const detectDatacenterKindsInSeed = (outbounds: readonly Outbound[]): Set<DatacenterKind> =>
  new Set(DATACENTER_KINDS.filter((kind) => outbounds.some((outbound) => isOfKind(outbound, kind))));

/** What each kind adds to an address; null for a leg that lacks a secret. */
const MEMBERS: Record<DatacenterKind, (leg: Leg) => (JsonRecord & { type: string }) | null> = {
  reality({ uuid, public_key, short_id = '', server_name = GE_REALITY_DEFAULT_SERVER_NAME }) {
    if (!uuid || !public_key) return null;
    const reality = { enabled: true, public_key, short_id };
    const tls = { enabled: true, server_name, insecure: false, utls: utls('chrome'), reality };
    return { type: 'vless', uuid, flow: 'xtls-rprx-vision', tls, packet_encoding: 'xudp' };
  },

  trojan({ password, server_name = GE_DEFAULT_ENDPOINT_HOST }) {
    if (!password) return null;
    const tls = { enabled: true, server_name, utls: utls('chrome'), alpn: ['h2', 'http/1.1'] };
    return { type: TROJAN_OUTBOUND_TYPE, password, tls, tcp_fast_open: true };
  },

  hysteria2({ password, obfs, server_name = GE_DEFAULT_ENDPOINT_HOST }) {
    if (!password || obfs?.type !== 'salamander' || !obfs.password) return null;
    return { type: HYSTERIA2_OUTBOUND_TYPE, password, obfs, tls: { enabled: true, server_name } };
  },
};

function tierOutbound(kind: DatacenterKind | undefined, leg: Leg | undefined, nodeId?: number): Outbound[] {
  if (!kind || !leg?.server || !leg.server_port) return [];
  const members = MEMBERS[kind](leg);
  const address = { tag: `${kind}-ge-${nodeId ?? 'x'}`, server: leg.server, server_port: leg.server_port };
  return members ? [{ ...members, ...address, connect_timeout: '15s' }] : [];
}

/** The egress legs that the service seeds for a node. */
export function buildGoogleEgressTierOutbounds(block: ReturnType<typeof parseGoogleEgressTiers>): Outbound[] {
  const outbounds = (block?.tiers ?? []).flatMap(({ kind, outbound, nodeId }) =>
    tierOutbound(
      DATACENTER_KINDS.find((known) => known === kind),
      outbound,
      nodeId,
    ),
  );
  return withOwnTags(outbounds);
}

const KIND_OF_PROTOCOL = new Map<unknown, DatacenterKind>([
  [REALITY_PROTOCOL_TYPE, 'reality'],
  [TROJAN_OUTBOUND_TYPE, 'trojan'],
  [HYSTERIA2_OUTBOUND_TYPE, 'hysteria2'],
]);

/** The node's own legs stand in for the kinds that were not seeded: the first usable one of each. */
export function buildFallbackTierOutboundsFromProtocols(
  protocols: readonly JsonRecord[],
  seededKinds: Iterable<DatacenterKind> = [],
): Outbound[] {
  const done = new Set(seededKinds);
  return protocols.flatMap((entry) => {
    const kind = KIND_OF_PROTOCOL.get(trimmed(entry.type));
    if (!kind || done.has(kind)) return [];
    const server_name = kind === 'reality' ? asRecord(entry.dest)?.server : entry.sni;
    const built = tierOutbound(kind, parseGoogleEgressTierOutbound({ ...entry, server_port: entry.port, server_name }));
    if (built.length > 0) done.add(kind);
    return built;
  });
}
