import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';

export const BUSY_TOAST = 'VPN 操作进行中，请稍候';

/** The tunnel is being rebuilt, or a switch waits for its turn: what the engine says now is about to change. */
export const isTunnelInFlux = ({ store, rebuild }: DashboardContext): boolean =>
  rebuild.running() !== null || store.get().memberSwitchTarget !== null || store.get().isSwitchingNode;

/** What the engine does now is the dashboard's own doing, and soon over. */
export const isEngineInHand = ({ store, rebuild }: DashboardContext): boolean =>
  (rebuild.running() !== null && !rebuild.isBuilding()) || store.get().isSwitchingNode;

/** No switch and no refresh may begin. A sign-out closes the tunnel without the dashboard, and counts too. */
export const isDashboardBusy = (context: DashboardContext): boolean =>
  isTunnelInFlux(context) || hasTerminalCloseSinceLastOpen();

/** The same, or a tap on a node waits for the next one. */
export const isMemberRtBusy = (context: DashboardContext): boolean =>
  isDashboardBusy(context) || context.actions.switch.isSwitchRequested();
