import { BRAND_FEATURES } from '@/utils/brand';
import { createTimerSlot, type Stop } from '@/utils/common/timers';
import { during } from '@/utils/screen';
import type { DashboardContext } from '../context';
import { isConnected, type DashboardState } from '../state';
import { isUsageUnread } from './derived';

const PAUSE_MS = 30_000;

const isMissing = (state: DashboardState): boolean =>
  !state.subscription || !state.freeTraffic || isUsageUnread(state);

/**
 * Asks again for what could not be read, for as long as the member has the dashboard in front: his return asks by itself,
 * and so does a running tunnel. The pause begins when the last try has ended, however long that took.
 */
export function readWhatIsMissing({ store, held, clock }: DashboardContext, readAgain: () => Promise<void>): Stop {
  const isWanted = (state: DashboardState) => BRAND_FEATURES.promoCode && !isConnected(state) && isMissing(state);

  function keepAsking(): Stop {
    const timer = createTimerSlot(clock);
    let isOver = false;
    async function ask(): Promise<void> {
      if (held.isFocused && held.appStateNow === 'active') await readAgain();
      if (!isOver) wait();
    }
    const wait = () => timer.set(PAUSE_MS, () => void ask());
    wait();
    return () => {
      isOver = true;
      timer.clear();
    };
  }

  return during(store, (state) => isWanted(state) || null, keepAsking);
}
