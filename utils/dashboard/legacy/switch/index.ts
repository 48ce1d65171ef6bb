import type { DashboardContext } from '../../context';
import { selectBestRow, selectRow } from './branded-taps';
import { createSwitchButton } from './button';
import { confirmSwitchRegion } from './confirm';
import { switchRegion } from './pick';

/** The user's choice among the backend's rows, and the move of a running tunnel to one. Members have their own. */
export function rowSwitch(context: DashboardContext) {
  const { store, isMemberLane } = context;
  const button = createSwitchButton(context);
  return {
    async switchRegion(regionId: number): Promise<void> {
      if (!isMemberLane) await switchRegion(context, regionId);
    },
    /** Moves the tunnel to that row, or else to the candidate. */
    async confirmSwitchRegion(target?: number): Promise<void> {
      if (isMemberLane) return store.set({ memberSwitchTarget: null, pendingSwitchRegion: null });
      await confirmSwitchRegion(context, target);
    },
    confirmPendingSwitchDebounced: button.press,
    selectRow: (regionId: number) => selectRow(context, regionId),
    selectBestRow: () => selectBestRow(context),
    start: button.start,
  };
}
