import { fireMarker } from '@/utils/fire-marker';
import { filterCooledMemberNodes } from '@/utils/member-connection/node-cooldown';
import type { MemberConnectIntent } from './error';
import { pickMemberNode, type MemberNode } from './nodes';

export interface MemberConnectTarget {
  /** Any node when absent. */
  nodeId?: number | null;
  intent: MemberConnectIntent;
}

/**
 * A quick connect keeps off nodes that lately denied the member. A refresh stays on its node, and
 * looks for an unsuspicious one only when that has left the list. Other intents get what they ask for.
 */
export function chooseNode(
  nodes: readonly MemberNode[],
  { nodeId: requested = null, intent }: MemberConnectTarget,
  attempt: string | null,
): MemberNode | null {
  const isQuick = intent === 'quick';
  const cooled = isQuick || intent === 'refresh' ? filterCooledMemberNodes(nodes) : null;
  const candidates = isQuick && cooled ? cooled.nodes : nodes;
  const others = requested === null ? candidates : (cooled?.nodes ?? nodes);
  const chosen = candidates.find(({ nodeId }) => nodeId === requested) ?? pickMemberNode(others);
  if (chosen && isQuick && cooled && cooled.skipped.length > 0) {
    fireMarker('vpn316-member-node-cooldown', {
      action: cooled.bailout ? 'bailout' : 'applied',
      excluded_nodes: cooled.skipped,
      candidate_count: candidates.length,
      requested_node: requested,
      chosen_node: chosen.nodeId,
      attempt,
    });
  }
  return chosen;
}
