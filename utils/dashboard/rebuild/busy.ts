import type { DashboardContext } from '../context';

/** The tunnel is being rebuilt, or a switch waits for its turn: what the engine says now is about to change. */
export const isTunnelInFlux = ({ store, rebuild }: DashboardContext): boolean =>
  rebuild.running() !== null || store.get().memberSwitchTarget !== null;

/** No switch and no refresh may begin. */
export const isDashboardBusy = (context: DashboardContext): boolean =>
  isTunnelInFlux(context) || context.store.get().isVpnBusy;
