import { systemClock, type Clock } from '@/utils/common/clock';
import { createRefreshCoalescer, createSingleFlight } from '@/utils/common/single-flight';
import type { DashboardActions } from './actions';
import type { DashboardContext } from './context';
import { adoptFlow } from './flows/adopt';
import { brandedConnectFlow } from './flows/branded-connect';
import { closeFlow } from './flows/close';
import { connectFlow } from './flows/connect';
import { concurrentLimitFlow } from './flows/connect-failure';
import { freeTrafficFlow } from './flows/free-traffic';
import { logoutFlow } from './flows/logout';
import { memberHandlersFlow } from './flows/member-handlers';
import { nodeListFlow } from './flows/node-list';
import { pagesFlow } from './flows/pages';
import { presenceFlow } from './flows/presence';
import { publicIpFlow } from './flows/public-ip';
import { routingModeFlow } from './flows/routing-mode';
import { rowOpenFlow } from './flows/row-open';
import { smartPickFlow } from './flows/smart-pick';
import { syncFlow } from './flows/sync';
import { trafficFlow } from './flows/traffic';
import { uiSnapshotFlow } from './flows/ui-snapshot';
import { createHeld } from './held';
import { NO_INPUTS } from './inputs';
import { startDashboard } from './lifecycle';
import { initialState } from './state';
import { createStore } from './store';
import { actionsToCome } from './to-come';

/** The screen's hooks write their newest results into `inputs`. */
export interface Dashboard extends DashboardContext {
  /** Begins to work; returns what ends it. */
  start(): () => void;
}

/** The controller of one dashboard on screen, without any React. */
export function createDashboard({ clock = systemClock }: { clock?: Clock } = {}): Dashboard {
  // The flows only keep the context while they are made; when they act, its actions are complete.
  const context: DashboardContext = {
    store: createStore(initialState()),
    held: createHeld(clock),
    clock,
    services: {
      nodeList: createSingleFlight({}, clock),
      freeTraffic: createRefreshCoalescer({}, clock),
    },
    inputs: createStore(NO_INPUTS),
    actions: {} as DashboardActions,
  };
  const actions: DashboardActions = {
    ...actionsToCome,
    ...adoptFlow(context),
    ...brandedConnectFlow(context),
    ...closeFlow(context),
    ...concurrentLimitFlow(context),
    ...connectFlow(context),
    ...freeTrafficFlow(context),
    ...logoutFlow(context),
    ...memberHandlersFlow(context),
    ...nodeListFlow(context),
    ...pagesFlow(context),
    ...presenceFlow(context),
    ...publicIpFlow(context),
    ...routingModeFlow(context),
    ...rowOpenFlow(context),
    ...smartPickFlow(context),
    ...syncFlow(context),
    ...trafficFlow(context),
    ...uiSnapshotFlow(context),
  };
  Object.assign(context.actions, actions);
  return { ...context, start: () => startDashboard(context) };
}
