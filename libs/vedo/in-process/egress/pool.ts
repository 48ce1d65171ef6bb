import { VLESS_GE_TAG_PREFIX } from '@/settings/engine';
import type { JsonRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { tagsOf, withOwnTags, type Outbound } from '../outbound';
import {
  buildFallbackTierOutboundsFromProtocols,
  DATACENTER_KINDS,
  detectDatacenterKindsInSeed,
  isOfKind,
  type DatacenterKind,
} from './tiers';

/** The egress legs that came with a node: the service's tiers, and the workers. */
interface EgressSeed {
  tiers: readonly Outbound[];
  workers: readonly Outbound[];
}

const SOURCES = {
  complete: { expected: 'bo-seed-trusted', built: 'bo-seed' },
  partial: { expected: 'partial-augmented', built: 'partial-bo-seed-augmented' },
  missing: { expected: 'fallback-hardcoded', built: 'fallback-hardcoded' },
};

function describe(pool: readonly Outbound[]) {
  const count = (kind: DatacenterKind) => pool.filter((outbound) => isOfKind(outbound, kind)).length;
  return {
    vlessFbCount: pool.filter(({ tag }) => tag.startsWith(VLESS_GE_TAG_PREFIX)).length,
    realityCount: count('reality'),
    trojanCount: count('trojan'),
    hysteria2Count: count('hysteria2'),
    totalLeaves: pool.length,
    leafTags: tagsOf(pool),
  };
}

/** A node that has an egress at all gets a leg of every kind for it, where its own protocols can stand in. */
export function completeEgressPool(
  { tiers, workers }: EgressSeed,
  protocols: readonly JsonRecord[],
  takenTags: readonly string[],
): Outbound[] {
  const seeded = detectDatacenterKindsInSeed(tiers);
  const hasAllDatacenterKinds = seeded.size === DATACENTER_KINDS.length;
  const source = SOURCES[hasAllDatacenterKinds ? 'complete' : tiers.length > 0 ? 'partial' : 'missing'];
  const googleEgressOutboundCount = tiers.length + workers.length;
  const triggered = googleEgressOutboundCount > 0 && !hasAllDatacenterKinds;
  const seed = { boSeededTierCount: tiers.length, hasAllDatacenterKinds };
  const boSeededKinds = [...seeded];
  fireMarker('sprint28-w4-a9-fallback-entered', {
    ...seed,
    boSeededKinds,
    googleEgressOutboundCount,
    protocolsCount: protocols.length,
    fallbackWouldFire: triggered && protocols.length > 0,
  });
  const expectedSource = googleEgressOutboundCount > 0 ? source.expected : 'none';
  fireMarker('sprint28-w1-83-a9-trigger-decision', { ...seed, triggered, expectedSource });
  if (googleEgressOutboundCount === 0) return [];

  const standIns = buildFallbackTierOutboundsFromProtocols(protocols, seeded);
  const pool = withOwnTags([...standIns, ...tiers, ...workers], takenTags);
  const tierCount = standIns.length + tiers.length;
  const present = detectDatacenterKindsInSeed(pool);
  fireMarker('sprint27-2.0.31-a9-google-egress-pool-built', {
    source: tierCount > 0 ? source.built : 'none',
    tierCount,
    ...describe(pool),
    boSeededKinds,
    augmentDroppedKinds: tiers.length > 0 ? DATACENTER_KINDS.filter((kind) => !present.has(kind)) : [],
  });
  return pool;
}
