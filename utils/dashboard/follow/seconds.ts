import { createTimerSlot, type Stop } from '@/utils/common/timers';
import { during } from '@/utils/screen';
import type { DashboardContext } from '../context';
import { whileConnected } from '../state';

const SECOND_MS = 1_000;

/** The clock of the connection. */
export function countSeconds({ store, clock }: DashboardContext): Stop {
  return during(store, whileConnected, () => {
    const since = clock.now();
    const timer = createTimerSlot(clock);
    const show = () => {
      const elapsedMs = Math.max(0, clock.now() - since);
      store.set({ connectedSeconds: Math.floor(elapsedMs / SECOND_MS) });
      // Aims at the next full second: timers come late, and in time one would be left out.
      timer.set(SECOND_MS - (elapsedMs % SECOND_MS), show);
    };
    show();
    return () => {
      timer.clear();
      store.set({ connectedSeconds: 0 });
    };
  });
}
