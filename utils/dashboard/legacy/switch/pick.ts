import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { beginLookForTunnel } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../../context';
import { BUSY_TOAST, isTunnelInFlux } from '../../rebuild/busy';
import { isVpnBusy, type DashboardState } from '../../state';

/** The row that the tunnel runs on, as far as the screen knows. */
export const currentRegion = ({ connectedRegion, selectedRegion }: DashboardState): number =>
  connectedRegion ?? selectedRegion;

/** Null when nobody can tell, and when a close began or ended meanwhile: the answer is then about the past. */
async function readStatus({ rebuild }: DashboardContext): Promise<string | null> {
  const changes = rebuild.changes();
  const noteTunnelFound = beginLookForTunnel();
  try {
    const status = await vedo().getStatus();
    if (status === 'connected') noteTunnelFound();
    return rebuild.changes() === changes ? status : null;
  } catch (error) {
    logApp('warn', '節點選擇時讀取 native VPN 狀態失敗', error);
    return null;
  }
}

function pickCandidate({ store, inputs, rebuild }: DashboardContext, regionId: number): void {
  const isOther = regionId !== currentRegion(store.get());
  rebuild.showTunnel(true, { pendingSwitchRegion: isOther ? regionId : null });
  if (isOther) inputs.get().showToast('已暂存候选节点，按下方「切换节点」后会短暂断线并重新连接', 'info');
}

/** A tap on a row never moves a running tunnel: that takes a second step. */
export async function switchRegion(context: DashboardContext, regionId: number): Promise<void> {
  const { store, inputs } = context;
  const nativeStatus = await readStatus(context);
  const { isVpnConnected, isSwitchingNode, connectedRegion, selectedRegion, pendingSwitchRegion } = store.get();
  const facts = { regionId, nativeStatus, connectedRegion, pendingSwitchRegion };
  if (isTunnelInFlux(context)) {
    const busy = { isVpnBusy: isVpnBusy(store.get()), isSwitchingNode };
    logApp('info', '節點選擇已忽略：VPN 操作進行中', { ...facts, ...busy, selectedRegion });
    return inputs.get().showToast(BUSY_TOAST, 'info');
  }
  store.set({ userPickedRegion: true });
  logApp('info', '節點選擇', { ...facts, isVpnConnected, previousSelectedRegion: selectedRegion });
  if (isVpnConnected || nativeStatus === 'connected') return pickCandidate(context, regionId);
  if (regionId === selectedRegion) return;
  store.set({ pendingSwitchRegion: null, selectedRegion: regionId });
  logApp('info', '節點選擇 (post-set)', { regionId, selectedRegionAfterSet: regionId });
}
