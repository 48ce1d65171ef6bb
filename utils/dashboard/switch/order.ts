import type { RoutingMode } from '@/utils/routing/mode';
import type { DashboardState } from '../state';

/** A move to another node: one that the member tapped, or one that the app chose. */
export interface NodeSwitchOrder {
  nodeId: number;
  intent: 'quick' | 'manual';
  isByMember: boolean;
  attemptId?: string;
}

/** A move to the other routing mode, on the connected node. */
interface ModeSwitchOrder extends Omit<NodeSwitchOrder, 'intent'> {
  intent: 'mode_switch';
  mode: RoutingMode;
}

export type SwitchOrder = NodeSwitchOrder | ModeSwitchOrder;

/** What the next connect asks for once the tunnel has left for another node. */
export const choiceAfter = ({ nodeId, intent }: NodeSwitchOrder): DashboardState['choice'] => ({
  nodeId,
  by: intent === 'manual' ? 'member' : 'app',
});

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
