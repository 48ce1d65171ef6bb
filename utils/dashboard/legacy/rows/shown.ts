import { keepLast } from '@/utils/common/keep-last';
import { listLatencyMap, markedNodes, visibleNodes } from '@/utils/nodes/rows';
import type { DashboardContext } from '../../context';
import type { DashboardInputs } from '../../inputs';
import type { DashboardState } from '../../state';

// A list on screen sorts and redraws every new one, and a view is made with every tick of the clock.
const visibleNodesOf = keepLast(visibleNodes);
const listLatencyMapOf = keepLast(listLatencyMap);

/** The backend's rows as the user sees them. There are none on a brand with member sign-in. */
export const shownRows = ({ store, inputs }: DashboardContext) =>
  visibleNodesOf(store.get().ipList, inputs.get().permissions);

/** All that a list draws: the entries, their distances, and those that it marks. */
export function shownRowsOf(state: DashboardState, { permissions, latencies }: DashboardInputs) {
  const nodes = visibleNodesOf(state.ipList, permissions);
  return {
    visibleNodes: nodes,
    listLatencyMap: listLatencyMapOf(latencies.latencyMap, state.ipList, permissions),
    ...markedNodes(nodes, state),
  };
}
