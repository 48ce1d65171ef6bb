/*
 * Moves a running tunnel off a node on which content keeps failing. A chain of guards comes first,
 * each of which logs its reason and answers false. Then the nearest other node that is not cooling
 * down is handed to the switch requests as an order of the app's own. True means only that the
 * request was placed: the debounce and the switch itself come later and may still fail.
 */
import { logApp } from '@/utils/logger';
import type { MemberNode } from '@/utils/member-connection/connect';
import { smartPickCandidates } from '@/utils/member-connection/node-cooldown';
import { beginStartFailureAttempt } from '@/utils/telemetry/start-failure';
import type { DashboardContext } from '../context';
import { isMemberRtBusy } from '../rebuild/busy';
import { manualNodeId } from '../state';
import type { SwitchRequests } from './request';

const isHealthy = ({ health }: MemberNode) => health === 'healthy';

function skip(reason: string, facts: object): false {
  logApp('info', '[MemberEscalation] member_reeval_escalation_skipped', { reason, ...facts });
  return false;
}

/** Leaves a node on which content keeps failing for the nearest other one. Answers whether a switch was asked for. */
export function escalationSwitch(
  context: DashboardContext,
  requests: SwitchRequests,
  { reason, emitCount }: { reason: string; emitCount: number },
): boolean {
  const state = context.store.get();
  const { isVpnConnected, memberConnectedNodeId: currentNodeId, memberNodes } = state;
  if (!isVpnConnected) return skip('not_connected', { escalateReason: reason });
  if (isMemberRtBusy(context)) return skip('busy', { escalateReason: reason });
  const picked = manualNodeId(state);
  // Only a pick on which the tunnel already runs holds it there. A pick of some other node does
  // not stop the move at this point.
  if (picked !== null && picked === currentNodeId) {
    return skip('manual_node_selected', { manualNodeId: picked, currentNodeId });
  }

  const { latencyMap } = context.inputs.get().latencies;
  const latencyOf = ({ nodeId }: MemberNode) => latencyMap[nodeId]?.latency ?? null;

  /** The nearest of the healthy nodes, or of all when none is healthy; one that was not measured comes last. */
  function bestOf(nodes: readonly MemberNode[]): MemberNode | undefined {
    const fit = nodes.some(isHealthy) ? nodes.filter(isHealthy) : nodes;
    // With an empty list the minimum is Infinity and find answers undefined, which the callers
    // take as no node. Among equals the first in the list wins.
    const least = Math.min(...fit.map((node) => latencyOf(node) ?? Infinity));
    return fit.find((node) => (latencyOf(node) ?? Infinity) === least);
  }

  const alternatives = memberNodes.filter(({ nodeId }) => nodeId !== currentNodeId);
  const best = bestOf(alternatives);
  if (!best) return skip('no_alternative_node', { currentNodeId });
  const { nodes, excluded, allCooled } = smartPickCandidates(alternatives);
  const cooldown = {
    target_in_cooldown: excluded.includes(best.nodeId) ? 1 : 0,
    candidates_after_cooldown: allCooled ? 0 : nodes.length,
    excluded_nodes: excluded,
  };
  // Health is judged anew among what the cooldown left over. With 103 at 20 ms cooling and 104 at
  // 30 ms free, best is 103 but target is 104.
  const target = allCooled ? undefined : bestOf(nodes);
  if (!target) return skip('all_candidates_cooled', { currentNodeId, ...cooldown });

  // Begun only once a target is certain, so the log line and the order carry the same id.
  const attemptId = beginStartFailureAttempt();
  logApp('warn', '[MemberEscalation] member_reeval_escalated_node_switch', {
    fromNodeId: currentNodeId,
    toNodeId: target.nodeId,
    reason,
    emitCount,
    healthyCandidates: alternatives.filter(isHealthy).length,
    totalCandidates: alternatives.length,
    targetLatencyMs: latencyOf(target),
    attempt: attemptId,
    ...cooldown,
  });
  requests.handleMemberSwitchNode({ nodeId: target.nodeId, intent: 'quick', isByMember: false, attemptId });
  return true;
}
