import { logApp } from '@/utils/logger';
import { pickLowestLatencyRegionId } from '@/utils/nodes/rows';
import type { DashboardContext, Story } from '../context';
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

/** Brands without member sign-in, whose nodes are the backend's rows. */
export const legacyStory: Story<'legacy'> = (context) => ({
  handleStartRow: () => runVpnOperation(context, () => startVpnForRegion(context, rowToConnect(context))),
  ...rowSwitch(context),
});
