import type { Clock } from '@/utils/common/clock';
import type { Stop } from '@/utils/common/timers';
import type { Store } from './store';

export type Destination = string | { pathname: string; params?: Record<string, string> };

/** As much of the router as a screen's logic uses. */
export interface ScreenRouter {
  push(to: Destination): void;
  replace(to: Destination): void;
  /** Back to a screen further down; without one there it takes this screen's place. */
  dismissTo(to: Destination): void;
  canGoBack(): boolean;
  back(): void;
}

/** What a screen's logic is given, so that a test can run it without React and on its own clock. */
export interface ScreenGround {
  clock: Clock;
  router: ScreenRouter;
}

/** The logic of one screen. What the member may do there are further members beside these. */
export interface ScreenFlow<State extends object> {
  store: Pick<Store<State>, 'get' | 'subscribe'>;
  /** The screen is mounted, until the returned function is called. React may stop it and start it again. */
  start(): Stop;
  /** The screen is the one in front, until the returned function is called. */
  focus?(): Stop;
}
