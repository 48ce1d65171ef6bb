import type { Clock } from '@/utils/common/clock';
import type { Store } from '@/utils/screen';
import type { DashboardActions } from './actions';
import type { DashboardEvents } from './events';
import type { DashboardHeld } from './held';
import type { DashboardInputs } from './inputs';
import type { Rebuild } from './rebuild/rebuild';
import type { DashboardState } from './state';

/** What every story is given. All of it is read when a story acts, so nothing in it grows old. */
export interface DashboardContext {
  store: Store<DashboardState>;
  inputs: Store<DashboardInputs>;
  held: DashboardHeld;
  clock: Clock;
  events: DashboardEvents;
  rebuild: Rebuild;
  actions: DashboardActions;
}
