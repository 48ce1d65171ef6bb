/*
 * Works out what a row of the server list shows and says for one node. `nodeState` compares the
 * node's region with those of the connection and turns its latency into a text and a tier;
 * `spokenState` takes that result and puts it into words. Both depend on their arguments alone.
 */
import type { ServerListNode, VeltraneServerListProps } from '@/utils/dashboard';

type LatencyTier = 'fast' | 'fair' | 'slow';

export interface NodeState {
  isSelected: boolean;
  isInUse: boolean;
  available: boolean;
  isSwitching: boolean;
  latencyText: string;
  latencyTier: LatencyTier;
}

type Connection = Pick<
  VeltraneServerListProps,
  'manualRegion' | 'connectedRegion' | 'isConnected' | 'latencyMap' | 'healthMap' | 'switchingRegion'
>;

export function nodeState({ region, available }: ServerListNode, connection: Connection): NodeState {
  const { manualRegion, connectedRegion, isConnected, switchingRegion, latencyMap, healthMap } = connection;
  const latency: unknown = latencyMap[region];
  // A missing entry and NaN both count as not measured. The tier is then slow; otherwise 99 is
  // fast, 100 to 300 fair and 301 slow.
  const measured = typeof latency === 'number' && !Number.isNaN(latency);
  // The mere presence of the region counts, whatever its value: it turns 测速中 into 延迟未知.
  const unmeasurable = healthMap !== undefined && Object.hasOwn(healthMap, region);
  return {
    isSelected: manualRegion === region,
    isInUse: isConnected && connectedRegion === region,
    available: available !== false,
    isSwitching: switchingRegion === region,
    latencyText: measured ? `${latency} ms` : unmeasurable ? '延迟未知' : '测速中',
    latencyTier: !measured || latency > 300 ? 'slow' : latency < 100 ? 'fast' : 'fair',
  };
}

/** What is read out for a node after its name. */
export function spokenState({ isSelected, isInUse, available, latencyText }: NodeState, inUseLabel: string): string {
  return `${isSelected ? ' 已选择' : ''}${isInUse ? ` ${inUseLabel}` : ''} ${available ? latencyText : '不可用'}`;
}
