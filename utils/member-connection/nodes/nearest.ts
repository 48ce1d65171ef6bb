import type { MemberNode } from '@/utils/member-connection/connect';

/** Measured distances by node id; null where there is none. */
type Latencies = Readonly<Record<number, { readonly latency: number | null }>>;

/** The nearest usable node; of equally near ones the first. Null when none was measured. */
export function pickLowestRttMemberNodeId(nodes: readonly MemberNode[], latencies: Latencies): number | null {
  let nearest: { nodeId: number; latency: number } | null = null;
  for (const { nodeId, health = 'healthy' } of nodes) {
    const latency = latencies[nodeId]?.latency ?? -1;
    const isMeasured = Number.isFinite(latency) && latency >= 0;
    if (health !== 'healthy' || !isMeasured) continue;
    if (!nearest || latency < nearest.latency) nearest = { nodeId, latency };
  }
  return nearest?.nodeId ?? null;
}
