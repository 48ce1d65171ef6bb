import type { RoutingMode } from '@/utils/routing/mode';
import type { DashboardContext } from '../context';
import { selectedNodeId, type DashboardState } from '../state';

/** A move to another node: one that the member tapped, or one that the app chose. */
export interface NodeSwitchOrder {
  nodeId: number;
  intent: 'quick' | 'manual';
  isByMember: boolean;
  attemptId?: string;
  /** What the running tunnel was opened with. The choice goes back to it when that tunnel is kept. */
  openedWith: DashboardState['choice'];
}

/** A move to the other routing mode, on the connected node. */
interface ModeSwitchOrder extends Omit<NodeSwitchOrder, 'intent' | 'openedWith'> {
  intent: 'mode_switch';
  mode: RoutingMode;
}

export type SwitchOrder = NodeSwitchOrder | ModeSwitchOrder;

/** What the next connect asks for, once the member has picked the node or the tunnel has left for it. */
export const choiceAfter = ({ nodeId, intent }: Pick<NodeSwitchOrder, 'nodeId' | 'intent'>): DashboardState['choice'] => ({
  nodeId,
  by: intent === 'manual' ? 'member' : 'app',
});

/** The old tunnel stays, and so does the choice that it was opened with. */
export function keepOldNode({ store }: DashboardContext, { nodeId, openedWith }: NodeSwitchOrder): void {
  if (selectedNodeId(store.get()) === nodeId) store.set({ choice: openedWith });
}

/** A switch that runs. */
export interface SwitchAttempt {
  order: SwitchOrder;
  attemptId: string;
  /** The routing mode before and after. */
  from: RoutingMode | 'none';
  to: RoutingMode;
  round: number;
  /** The engine has the new profile. */
  committed: boolean;
}

export const STILL_ON_OLD_NODE_TOAST = '切换节点失败，仍在原节点';
