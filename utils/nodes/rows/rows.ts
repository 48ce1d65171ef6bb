import type { NodeLatencyMap } from '@/utils/nodes/latency';

/** One row of the backend's node list. */
export interface IpListNode {
  id: number;
  createdAt: string;
  updatedAt: string;
  /** Empty, like the port and the configuration, in a row that was kept only to be shown. */
  ip: string;
  port: number;
  /** The node's configuration as JSON text. */
  config: string;
  name: string;
  region: string;
  displayName?: string;
  display_name?: string;
  publicName?: string;
  public_name?: string;
  /** "vless", or another word for all other nodes. */
  nodeType: string;
  expectedExitIps?: readonly string[];
  egressIps?: readonly string[];
}

/** Stands for all VLESS rows together; no row has it. */
export const MERGED_VLESS_ID = -999;
export const MERGED_VLESS_NAME = '海外加速';

export const isVless = ({ nodeType }: Pick<IpListNode, 'nodeType'>): boolean => nodeType === 'vless';

export const isConnectableNode = ({ ip, port, config }: IpListNode): boolean => ip !== '' && port > 0 && config !== '';

/** The node to select in a fresh list: the wanted one when it is still there. */
export function pickRegionId(list: readonly IpListNode[], wanted: number): number {
  const isThere = wanted === MERGED_VLESS_ID ? list.some(isVless) : list.some(({ id }) => id === wanted);
  if (isThere) return wanted;
  return list.find((node) => !isVless(node))?.id ?? MERGED_VLESS_ID;
}

/** The nearest node that can be connected to; of equally near ones the first. */
export function pickLowestLatencyRegionId(list: readonly IpListNode[], latencies: NodeLatencyMap | null): number | null {
  let nearest: { id: number; latency: number } | null = null;
  for (const node of list) {
    const latency = latencies?.[node.id]?.latency ?? null;
    if (latency === null || isVless(node) || !isConnectableNode(node)) continue;
    if (!nearest || latency < nearest.latency) nearest = { id: node.id, latency };
  }
  return nearest?.id ?? null;
}
