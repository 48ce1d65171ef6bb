import type { JsonRecord } from '@/utils/common/check';
import type { Measurement } from './measure';
import type { LatencyProbeNode } from './types';

const SAMPLE_SIZE = 12;

export interface LatencyOutcome extends Measurement {
  node: LatencyProbeNode;
}

/** What kind of address a node has, for a log that does not name it. */
export function classifyDialHost(host: string): string {
  if (host === '') return 'empty';
  if (/^(\d{1,3}\.){3}\d{1,3}$/.test(host)) return 'ipv4';
  if (host.includes(':')) return 'ipv6';
  return /[a-z]/i.test(host) ? 'domain' : 'unknown';
}

function countBy(reasons: readonly string[]): Record<string, number> {
  const counts = new Map<string, number>();
  for (const reason of reasons) counts.set(reason, (counts.get(reason) ?? 0) + 1);
  return Object.fromEntries(counts);
}

/** Marker fields that tell how the measurements of a pass failed, in the order in which they ended. */
export function describeFailures(outcomes: readonly LatencyOutcome[]): JsonRecord {
  const failures = outcomes.filter(({ latency }) => latency === null);
  const reasonCounts = countBy(failures.map(({ reason }) => reason));
  // The sort keeps the order of those that are equally frequent.
  const [primary] = Object.entries(reasonCounts).sort(([, a], [, b]) => b - a);
  return {
    okCount: outcomes.length - failures.length,
    nullCount: failures.length,
    reasonCounts,
    tcpReasonCounts: countBy(outcomes.map(({ tcpReason }) => tcpReason).filter((reason) => reason !== '')),
    primaryNullReason: primary?.[0] ?? 'none',
    nullSample: failures.slice(0, SAMPLE_SIZE).map(({ node, finalTier, reason, tcpReason }) => ({
      nodeId: node.id,
      nodeType: node.nodeType,
      hostClass: classifyDialHost(node.ip),
      port: node.port,
      finalTier,
      reason,
      tcpReason,
    })),
  };
}
