import type { ClientPermissions } from '@/utils/credentials/jwt';
import { listLatencyMap, markedNodes, visibleNodes, type IpListNode, type VisibleNode } from '@/utils/nodes/rows';
import type { DashboardContext } from '../../context';
import type { DashboardInputs } from '../../inputs';
import type { DashboardState } from '../../state';

const known = new WeakMap<readonly IpListNode[], { permissions: ClientPermissions; nodes: readonly VisibleNode[] }>();

/** One list for as long as rows and plan stay the same: the lists on screen sort every new one. */
function visibleNodesOf(ipList: readonly IpListNode[], permissions: ClientPermissions): readonly VisibleNode[] {
  const last = known.get(ipList);
  if (last?.permissions === permissions) return last.nodes;
  const nodes = visibleNodes(ipList, permissions);
  known.set(ipList, { permissions, nodes });
  return nodes;
}

/** The backend's rows as the user sees them. There are none on a brand with member sign-in. */
export const shownRows = ({ store, inputs }: DashboardContext) =>
  visibleNodesOf(store.get().ipList, inputs.get().permissions);

/** All that a list draws: the entries, their distances, and those that it marks. */
export function shownRowsOf(state: DashboardState, { permissions, latencies }: DashboardInputs) {
  const nodes = visibleNodesOf(state.ipList, permissions);
  return {
    visibleNodes: nodes,
    listLatencyMap: listLatencyMap(latencies.latencyMap, state.ipList, permissions),
    ...markedNodes(nodes, state),
  };
}
