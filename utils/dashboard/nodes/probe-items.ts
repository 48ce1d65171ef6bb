import type { MemberNode } from '@/utils/member-connection/connect';
import type { LatencyProbeNode } from '@/utils/nodes/latency';

export const hasProbe = ({ probeIp, probePort = 0 }: MemberNode): boolean => Boolean(probeIp) && probePort > 0;

/** What can be measured of the member's nodes: those that name an address for it. */
export function buildMemberProbeItems(nodes: readonly MemberNode[] | null): LatencyProbeNode[] {
  return (nodes ?? []).filter(hasProbe).map(({ nodeId, probeIp = '', probePort = 0 }) => ({
    id: nodeId,
    ip: probeIp,
    port: probePort,
    nodeType: 'sk6',
    config: '',
  }));
}
