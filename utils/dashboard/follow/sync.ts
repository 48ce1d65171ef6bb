import { appInfo } from '@/platform/app-info';
import { currentBrand } from '@/utils/backend/runtime-config';
import { errorMessage } from '@/utils/common/check';
import { sleep } from '@/utils/common/clock';
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { runTunnelOp, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';
import type { SyncOptions } from '../actions';
import type { DashboardContext } from '../context';
import { shownRows } from '../legacy/rows';
import { createAdoption } from './adopt';
import type { Traffic } from './traffic';
import type { Validation } from './validate';

const RETRY_DELAYS_MS = [500, 1_000, 2_000];
const TERMINAL_STATUSES = ['disconnected', 'invalid', 'notInitialized'];

/** A connect or a stop may end while the answer is on its way, which is then about the past. */
async function readStatus(context: DashboardContext): Promise<string> {
  const { isVpnConnected } = context.store.get();
  const status = await vedo().getStatus();
  return context.store.get().isVpnConnected === isVpnConnected ? status : readStatus(context);
}

async function readSettledStatus(context: DashboardContext, retryOnDisconnected: boolean): Promise<string> {
  let status = await readStatus(context);
  if (!retryOnDisconnected || status === 'connected') return status;
  for (const delayMs of RETRY_DELAYS_MS) {
    await sleep(delayMs, context.clock);
    status = await readStatus(context);
    if (status !== 'connected') continue;
    const message = 'syncConnectionState: retry-on-disconnected recovered connected state';
    logApp('info', message, { retries: RETRY_DELAYS_MS.length });
    break;
  }
  return status;
}

/** The system may have kept a tunnel of an app that died. It is closed, unless somebody uses the engine. */
function reapOrphanTunnel(): void {
  logApp('warn', '[VPN-63] kelo 冷啟動偵測未連接，主動拆除可能殘留的系統隧道');
  const reap = async ({ waitedBehind }: { waitedBehind: string | null }) => {
    if (waitedBehind === null) await vedo().close('vpn63_orphan_reap', { skipNetworkResetWhenNoop: true });
    else logApp('info', '[VPN-63] 孤兒回收略過：已有隧道操作在途', { holder: waitedBehind });
  };
  runTunnelOp('close_nonterminal', reap, { waitMs: TUNNEL_CLOSE_WAIT_MS }).catch(() => {
    // There was most likely nothing to close, and the next connect takes the engine over anyway.
  });
}

/** Brings the screen in line with what the engine really does. */
export function createSync(context: DashboardContext, traffic: Traffic, validation: Validation) {
  const { store, held, inputs, events, rebuild } = context;
  const adoption = createAdoption(context);
  let orphanReapDone = false;
  /** A sync stood back from a rebuild and is owed. */
  let syncRerunWanted = false;

  function standBack(message: string, data: object): null {
    syncRerunWanted = true;
    logApp('info', `syncConnectionState: skipped (${message})`, { ...data });
    return null;
  }

  async function showTunnel({ onNativeConnected }: SyncOptions): Promise<boolean> {
    store.set({ isVpnConnected: true });
    onNativeConnected?.();
    adoption.adoptMemberConnectedSession();
    if (!(await validation.validateTunnel())) return false;
    const { connectedRegion, connectedNodeName, selectedRegion } = store.get();
    if (connectedRegion === null) {
      const name = connectedNodeName ?? shownRows(context).find(({ id }) => id === selectedRegion)?.name ?? null;
      store.set({ connectedRegion: selectedRegion, connectedNodeName: name });
    }
    await traffic.attachTrafficListener();
    return true;
  }

  async function sync(options: SyncOptions): Promise<boolean | null> {
    const { retryOnDisconnected = false } = options;
    if (rebuild.running()) return standBack('member rebuild in-flight', { retryOnDisconnected });
    const status = await readSettledStatus(context, retryOnDisconnected);
    // The engine may have another screen by now.
    if (!held.isMounted) return null;
    if (status === 'connected') return showTunnel(options);
    if (!TERMINAL_STATUSES.includes(status)) {
      logApp('warn', 'syncConnectionState: native status 非 terminal，保留現有 UI', { status });
      return null;
    }
    if (rebuild.running()) return standBack('member rebuild started during status read', { status });
    store.set({ isVpnConnected: false, connectedRegion: null, connectedNodeName: null });
    traffic.detachTrafficListener();
    if (retryOnDisconnected && !orphanReapDone && !store.get().isVpnBusy && currentBrand() === 'veltrane') {
      orphanReapDone = true;
      reapOrphanTunnel();
    }
    return false;
  }

  async function syncConnectionState(options: SyncOptions = {}): Promise<boolean | null> {
    try {
      return await sync(options);
    } catch (error) {
      logApp('error', 'syncConnectionState: unexpected exception swallowed (fix-516 diagnostic)', {
        errorMessage: errorMessage(error),
        errorStack: error instanceof Error ? error.stack : null,
        platform: 'android',
        platformVersion: String(appInfo.osVersion() ?? ''),
      });
      return null;
    }
  }

  function rerunIfOwed(): void {
    if (!syncRerunWanted || rebuild.running()) return;
    syncRerunWanted = false;
    const { reconnectState } = store.get();
    logApp('info', 'syncConnectionState: rerun after member rebuild', { reconnectState });
    if (reconnectState === 'failed') return;
    void syncConnectionState({ onNativeConnected: inputs.get().warmResume.confirm });
  }

  return {
    syncConnectionState,
    start: (): Stop => stopAll(adoption.start(), events.on('rebuildEnded', rerunIfOwed)),
  };
}
