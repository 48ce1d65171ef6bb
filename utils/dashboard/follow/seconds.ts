import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { during } from '@/utils/screen';
import type { DashboardContext } from '../context';
import { NO_TRAFFIC, whileConnected, type TrafficTotals } from '../state';

const SECOND_MS = 1_000;

/**
 * The clock of the connection. It shows the traffic too, so that a second is drawn once. While nobody sees the
 * dashboard it stands still: what is drawn there costs battery, and in the background it piles up as well.
 */
export function countSeconds({ store, held, clock, events }: DashboardContext, getTraffic: () => TrafficTotals): Stop {
  return during(store, whileConnected, () => {
    const since = clock.now();
    const timer = createTimerSlot(clock);
    const show = () => {
      if (!held.isFocused || held.appStateNow !== 'active') return timer.clear();
      const elapsedMs = Math.max(0, clock.now() - since);
      store.set({ connectedSeconds: Math.floor(elapsedMs / SECOND_MS), trafficTotals: getTraffic() });
      // Aims at the next full second: timers come late, and in time one would be left out.
      timer.set(SECOND_MS - (elapsedMs % SECOND_MS), show);
    };
    show();
    return stopAll(events.on('focus', show), events.on('blur', show), events.on('appState', show), () => {
      timer.clear();
      store.set({ connectedSeconds: 0, trafficTotals: NO_TRAFFIC });
    });
  });
}
