import { isOwnSignOutRunning } from '@/utils/credentials/device-session';
import { logApp } from '@/utils/logger';
import { pickLowestLatencyRegionId } from '@/utils/nodes/rows';
import type { DashboardContext } from '../context';
import { BUSY_TOAST } from '../rebuild/busy';
import { runVpnOperation, startVpnForRegion } from './connect';
import { rowSwitch } from './switch';

/** The row that was picked, or else the nearest one. */
function rowToConnect({ store, inputs }: DashboardContext): number {
  const { ipList, selectedRegion, userPickedRegion } = store.get();
  const bestId = userPickedRegion ? null : pickLowestLatencyRegionId(ipList, inputs.get().latencies.latencyMap);
  if (bestId === null || bestId === selectedRegion) return selectedRegion;
  logApp('info', 'handleStart: 未手動選節點，自動連最低延遲節點', { bestId, previousSelectedRegion: selectedRegion });
  return bestId;
}

async function handleStartRow(context: DashboardContext): Promise<void> {
  // Its ticket would take one of the account's places, and the sign-out leaves no token to give that back with.
  if (isOwnSignOutRunning()) return context.inputs.get().showToast(BUSY_TOAST, 'info');
  await runVpnOperation(context, () => startVpnForRegion(context, rowToConnect(context)));
}

/** Brands without member sign-in, whose nodes are the backend's rows. */
export const legacyStory = (context: DashboardContext) => ({
  /** Connects to the row that was picked, or else to the nearest one. */
  handleStartRow: () => handleStartRow(context),
  ...rowSwitch(context),
});
