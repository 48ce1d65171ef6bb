import type { Clock } from '@/utils/common/clock';
import type { RefreshCoalescer, SingleFlight } from '@/utils/common/single-flight';
import type { DashboardActions } from './actions';
import type { DashboardHeld } from './held';
import type { DashboardInputs } from './inputs';
import type { DashboardState } from './state';
import type { Store } from './store';

export interface DashboardServices {
  nodeList: SingleFlight;
  freeTraffic: RefreshCoalescer;
}

/** What every flow is given. All of it is read when a flow acts, so nothing in it grows old. */
export interface DashboardContext {
  store: Store<DashboardState>;
  held: DashboardHeld;
  clock: Clock;
  services: DashboardServices;
  inputs: Store<DashboardInputs>;
  actions: DashboardActions;
}

/** A flow's share of the index of actions. */
export type Flow<Names extends keyof DashboardActions> = (context: DashboardContext) => Pick<DashboardActions, Names>;
