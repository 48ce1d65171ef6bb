/*
 * Holds a press for a moment, shows that in the store, and then hands over to confirmSwitchRegion;
 * a requested stop ends the wait without a switch.
 */
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import type { DashboardContext } from '../../context';
import { isVpnBusy } from '../../state';
import { confirmSwitchRegion } from './confirm';

const DEBOUNCE_MS = 350;

/** Presses of the switch button in quick succession make one switch. */
export function createSwitchButton(context: DashboardContext) {
  const { store, clock, events } = context;
  const switchDebounceTimer = createTimerSlot(clock);

  function endWait(): void {
    switchDebounceTimer.clear();
    store.set({ switchDebouncing: false });
  }

  function press(): void {
    const state = store.get();
    const { pendingSwitchRegion, isSwitchingNode, switchDebouncing } = state;
    // Later presses are dropped and do not restart the wait, so it runs from the first.
    if (pendingSwitchRegion === null || isVpnBusy(state) || isSwitchingNode || switchDebouncing) return;
    store.set({ switchDebouncing: true });
    switchDebounceTimer.set(DEBOUNCE_MS, () => {
      endWait();
      // The candidate is read only now: one forgotten during the wait means no switch.
      void confirmSwitchRegion(context);
    });
  }

  return { press, start: (): Stop => stopAll(events.on('stopRequested', endWait), endWait) };
}
