import { fireMarker } from '@/utils/fire-marker';
import { pickMemberNode, type MemberNode } from '@/utils/member-connection/connect';
import { smartPickCandidates } from '@/utils/member-connection/node-cooldown';
import { pickLowestRttMemberNodeId } from '@/utils/member-connection/nodes';
import type { DashboardContext } from '../context';
import { buildMemberProbeItems } from './probe-items';

type PickTrigger = 'quick_connect' | 'smart_button';

const MEASURE_WAIT_MS = 6_000;

function nearestOf(nodes: readonly MemberNode[], { inputs }: DashboardContext): number | null {
  return pickLowestRttMemberNodeId(nodes, inputs.get().latencies.getRawLatencySnapshot());
}

async function pick(context: DashboardContext, pickTrigger: PickTrigger): Promise<number | null> {
  const { store, clock, inputs } = context;
  const { memberNodes } = store.get();
  const { latencies } = inputs.get();
  const { nodes, excluded, allCooled } = smartPickCandidates(memberNodes);
  const counts = { node_count: memberNodes.length };
  if (excluded.length > 0) {
    fireMarker('vpn575-smart-pick-cooldown', {
      pick_trigger: pickTrigger,
      all_cooled: allCooled,
      excluded_nodes: excluded,
      candidate_count: nodes.length,
      ...counts,
    });
  }

  let outcome = 'map_hit';
  let waitedMs: number | null = null;
  let winner = nearestOf(nodes, context);
  const probes = buildMemberProbeItems(memberNodes);
  if (winner === null && probes.length > 0) {
    outcome = 'fresh_probe';
    // A measurement that fails leaves the choice to the service's order.
    await latencies.measureAll(probes, { force: true, source: 'fresh' }).catch(() => undefined);
    winner = nearestOf(nodes, context);
    if (winner === null) {
      const startedAt = clock.now();
      const isDone = await latencies.waitForMeasurePass(MEASURE_WAIT_MS);
      waitedMs = clock.now() - startedAt;
      if (isDone) winner = nearestOf(nodes, context);
    }
  }
  if (winner === null) {
    outcome = 'wire_order_fallback';
    winner = pickMemberNode(nodes)?.nodeId ?? null;
  }

  const raw = latencies.getRawLatencySnapshot();
  const rttOf = (nodeId: number) => raw[nodeId]?.latency ?? null;
  fireMarker('vpn313-member-smart-pick', {
    pick_trigger: pickTrigger,
    outcome,
    winner_node: winner,
    winner_rtt_ms: winner === null ? null : rttOf(winner),
    rtt_by_node: Object.fromEntries(memberNodes.map(({ nodeId }) => [nodeId, rttOf(nodeId)])),
    ...counts,
    waited_ms: waitedMs,
  });
  return winner;
}

/** Chooses the node for a member who left the choice to the app. */
export function createSmartPick(context: DashboardContext) {
  let memberSmartPickInFlight: Promise<number | null> | null = null;

  return async function ensureMemberSmartPickId(pickTrigger: PickTrigger): Promise<number | null> {
    if (context.store.get().memberNodes.length === 0) {
      fireMarker('vpn313-member-smart-pick', {
        pick_trigger: pickTrigger,
        outcome: 'no_catalogue',
        winner_node: null,
        winner_rtt_ms: null,
        rtt_by_node: {},
        node_count: 0,
      });
      return null;
    }
    memberSmartPickInFlight ??= pick(context, pickTrigger).finally(() => {
      memberSmartPickInFlight = null;
    });
    return memberSmartPickInFlight;
  };
}
