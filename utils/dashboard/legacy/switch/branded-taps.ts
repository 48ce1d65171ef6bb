import type { DashboardContext } from '../../context';
import { BUSY_TOAST, isDashboardBusy } from '../../rebuild/busy';
import { shownRowsOf } from '../rows';
import { confirmSwitchRegion } from './confirm';
import { currentRegion, switchRegion } from './pick';

/** The entry with the lowest known latency; of equal ones the lowest id, and the merged entry last. */
function getBestNodeId({ store, inputs }: DashboardContext): number | null {
  let best: { id: number; latency: number } | null = null;
  for (const [id, { latency }] of Object.entries(shownRowsOf(store.get(), inputs.get()).listLatencyMap)) {
    if (latency !== null && (!best || latency < best.latency)) best = { id: Number(id), latency };
  }
  return best?.id ?? null;
}

/** The branded pages have no switch button: there a tap on a row moves a running tunnel at once. */
export async function selectRow(context: DashboardContext, regionId: number): Promise<void> {
  const { store, inputs } = context;
  if (!store.get().isVpnConnected) return switchRegion(context, regionId);
  if (isDashboardBusy(context)) return inputs.get().showToast(BUSY_TOAST, 'info');
  if (regionId === currentRegion(store.get())) return;
  store.set({ userPickedRegion: true });
  await confirmSwitchRegion(context, regionId);
}

export async function selectBestRow(context: DashboardContext): Promise<void> {
  const { store, inputs } = context;
  const { showToast } = inputs.get();
  const best = getBestNodeId(context);
  if (best === null) return showToast('延迟测量中，请稍候', 'info');
  if (!store.get().isVpnConnected) {
    showToast('已选择最佳节点', 'success');
    return switchRegion(context, best);
  }
  if (isDashboardBusy(context)) return showToast(BUSY_TOAST, 'info');
  if (best === currentRegion(store.get())) return showToast('已是最佳节点', 'info');
  await confirmSwitchRegion(context, best);
}
