import type { ProbedNode } from '@/utils/probes/records';
import { readExitAxis } from './exit';

export const nodeFields = ({ nodeId, protocol }: ProbedNode) => ({ node_id: nodeId, protocol });

/** Read it last: the exit may become known while a marker waits for its facts. */
export function exitFields() {
  const { exitIpClass, egressLeg } = readExitAxis();
  return { exit_ip_class: exitIpClass, egress_leg: egressLeg };
}
