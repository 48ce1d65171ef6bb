import { asFiniteNumber, asRecord, asText, asTrimmedText } from '@/utils/common/check';
import { orNothing, trimmed, whenTrue } from './config-values';

/** Kinds of legs that destinations with an egress of their own may use. */
const GOOGLE_EGRESS_TIER_KINDS = [
  'reality',
  'trojan',
  'hysteria2',
  'vless-fb',
  'google-egress-clean',
  'google-egress-clean-as61112',
];

export function parseGoogleEgressTierOutbound(record: unknown) {
  const outbound = asRecord(record) ?? {};
  const port = asFiniteNumber(outbound.server_port) ?? 0;
  const obfs = asRecord(outbound.obfs) ?? {};
  return orNothing({
    server: trimmed(outbound.server),
    server_port: port >= 1 && port <= 65_535 ? Math.floor(port) : undefined,
    uuid: trimmed(outbound.uuid),
    password: asText(outbound.password) ?? undefined,
    public_key: trimmed(outbound.public_key),
    // An empty short id is a valid one.
    short_id: typeof outbound.short_id === 'string' ? outbound.short_id.trim() : undefined,
    server_name: trimmed(outbound.server_name),
    obfs: orNothing({ type: trimmed(obfs.type), password: asText(obfs.password) ?? undefined }),
  });
}

export function parseGoogleEgressCidrs(record: unknown) {
  const cidrs = asRecord(record) ?? {};
  const url = asTrimmedText(cidrs.url);
  const sha256 = asTrimmedText(cidrs.sha256)?.toLowerCase() ?? '';
  const version = asTrimmedText(cidrs.version);
  const isValid = url?.startsWith('https://') && /^[0-9a-f]{64}$/.test(sha256) && version !== null;
  return isValid ? { url, sha256, version } : undefined;
}

function parseTier(element: unknown) {
  const tier = asRecord(element);
  const kind = GOOGLE_EGRESS_TIER_KINDS.find((known) => known === tier?.kind);
  if (!tier || !kind) return [];
  const { requiresProductionProof } = tier;
  return [
    {
      kind,
      nodeId: asFiniteNumber(tier.nodeId) ?? undefined,
      weight: asFiniteNumber(tier.weight) ?? undefined,
      requiresProductionProof: typeof requiresProductionProof === 'boolean' ? requiresProductionProof : undefined,
      outbound: parseGoogleEgressTierOutbound(tier.outbound),
    },
  ];
}

/** A node's block of egress tiers; nothing when it is of another version or holds no known tier. */
export function parseGoogleEgressTiers(value: unknown) {
  const block = asRecord(value);
  if (block?.schemaVersion !== 1 || !Array.isArray(block.tiers)) return undefined;
  const tiers = block.tiers.flatMap(parseTier);
  if (tiers.length === 0) return undefined;
  return {
    tiers,
    schemaVersion: 1,
    cidrs: parseGoogleEgressCidrs(block.cidrs),
    vlessFbGooglevideoRouteExperiment: whenTrue(block.vlessFbGooglevideoRouteExperiment),
    videoEscapeHatchAS61112: whenTrue(block.videoEscapeHatchAS61112),
    googleEgressCleanAs61112: whenTrue(block.googleEgressCleanAs61112),
    tgRouteAudit: whenTrue(block.tgRouteAudit),
  };
}
