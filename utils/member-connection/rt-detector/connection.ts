import { asFiniteNumber } from '@/utils/common/check';
import type { MemberRtNet, MemberRtNode } from './types';

/** What the owner has told of the tunnel and its surroundings. */
export interface Connection {
  state: 'disconnected' | 'connected' | 'teardown';
  /** Moves with every connect, stop and change of node. A fetch planned in an older one never runs. */
  generation: number;
  node: number | null;
  /** Of the main group. */
  legs: number;
  net: MemberRtNet;
  fg: 0 | 1;
}

export function createConnection(legs = 0): Connection {
  return { state: 'disconnected', generation: 0, node: null, legs, net: 'unknown', fg: 1 };
}

export function takeNode(connection: Connection, { nodeId, legs }: MemberRtNode): void {
  connection.node = nodeId ?? connection.node;
  connection.legs = asFiniteNumber(legs) ?? connection.legs;
}
