import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../../context';
import { selectBestRow, selectRow } from './branded-taps';
import { createSwitchButton } from './button';
import { forgetOldCandidates } from './candidate';
import { confirmSwitchRegion } from './confirm';
import { switchRegion } from './pick';

/** The user's choice among the backend's rows, and the move of a running tunnel to one. Members have their own. */
export function rowSwitch(context: DashboardContext) {
  const button = createSwitchButton(context);
  return {
    /** A tap on a row: the next connect's row, or while a tunnel is up the candidate for a switch. */
    switchRegion: (regionId: number): Promise<void> => switchRegion(context, regionId),
    /** Moves the tunnel to that row, or else to the candidate. */
    confirmSwitchRegion: (target?: number): Promise<void> => confirmSwitchRegion(context, target),
    confirmPendingSwitchDebounced: button.press,
    selectRow: (regionId: number) => selectRow(context, regionId),
    selectBestRow: () => selectBestRow(context),
    start: () => stopAll(button.start(), forgetOldCandidates(context)),
  };
}
