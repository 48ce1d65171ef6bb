import { appInfo } from '@/platform/app-info';
import { currentBrand } from '@/utils/backend/runtime-config';
import { errorMessage } from '@/utils/common/check';
import { sleep } from '@/utils/common/clock';
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { isIsolatedTestInFlight } from '@/utils/diagnostics/isolated-test';
import { reconnectManager } from '@/utils/reconnect-manager';
import { isTunnelGone, readTunnelAlive } from '@/utils/tunnel/alive';
import { vedo } from '@/utils/tunnel/engine';
import {
  beginLookForTunnel,
  claimTunnel,
  runTunnelOp,
  TUNNEL_CLOSE_WAIT_MS,
  tunnelOpHolder,
} from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { shownRows } from '../legacy/rows';
import { isEngineInHand } from '../rebuild/busy';
import type { Traffic } from './traffic';
import { switchFacts, type Validation } from './validate';

interface SyncOptions {
  /** Looks three more times before it believes that the tunnel is down. */
  retryOnDisconnected?: boolean;
  onNativeConnected?: () => void;
}

/** True: a tunnel is up. False: it is down. Null: nobody can tell. Never rejects. */
export type SyncConnectionState = (options: SyncOptions) => Promise<boolean | null>;

const RETRY_DELAYS_MS = [500, 1_000, 2_000];
const TERMINAL_STATUSES = ['disconnected', 'invalid', 'notInitialized'];
/** In place of such an answer, while the phone's VPN service knows better. */
const STILL_RUNNING = 'stillRunning';
const LOOK_AGAIN_EVERY_MS = 2_000;
/** By then an open has come up or been given up. */
const LOOK_AGAIN_FOR_MS = 70_000;

/** An engine that restarts answers for seconds that it knows of no tunnel, while the service keeps it up. */
async function isStillRunning({ store, clock, rebuild }: DashboardContext): Promise<boolean> {
  const alive = await readTunnelAlive(clock);
  // A service without a tunnel may be what an app that died has left.
  if (!alive?.isRunning || !store.get().isVpnConnected) return alive?.isConnected === true;
  // Neither of the two vouches for a tunnel, so the screen does not either.
  if (!alive.isConnected) rebuild.noteAway();
  return true;
}

/** A connect, a rebuild or a stop may end while the answer is on its way, which is then about the past. */
async function readStatus(context: DashboardContext): Promise<string> {
  const moment = () => `${context.store.get().isVpnConnected} ${context.rebuild.changes()}`;
  const asked = moment();
  const noteTunnelFound = beginLookForTunnel();
  let status = await vedo().getStatus();
  if (status === 'connected') noteTunnelFound();
  if (TERMINAL_STATUSES.includes(status) && (await isStillRunning(context))) status = STILL_RUNNING;
  return moment() === asked ? status : readStatus(context);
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
async function reapOrphanTunnel({ clock }: DashboardContext): Promise<void> {
  const claim = claimTunnel();
  // A slow engine may begin a close so late that it ends the tunnel which the member has opened since.
  if (await isTunnelGone(clock)) return;
  logApp('warn', '[VPN-63] kelo 冷啟動偵測未連接，主動拆除可能殘留的系統隧道');
  // It does not queue only to stand back: once its wait ran out, the next open would not wait for a slow one either.
  const holder = tunnelOpHolder();
  if (holder || claim.isSuperseded()) return logApp('info', '[VPN-63] 孤兒回收略過：已有隧道操作在途', { holder });
  const reap = () => vedo().close('vpn63_orphan_reap', { skipNetworkResetWhenNoop: true });
  runTunnelOp('close_nonterminal', reap, { waitMs: TUNNEL_CLOSE_WAIT_MS }).catch(() => {
    // There was most likely nothing to close, and the next connect takes the engine over anyway.
  });
}

/** Brings the screen in line with what the engine really does. */
export function createSync(context: DashboardContext, traffic: Traffic, validation: Validation) {
  const { store, held, clock, inputs, events, rebuild } = context;
  let orphanReapDone = false;
  /** A sync stood back from a rebuild and is owed. */
  let syncRerunWanted = false;
  /** A close has failed, and nobody has seen since what became of the tunnel. */
  let isCloseInDoubt = false;
  const nextLook = createTimerSlot(clock);

  function standBack(message: string, data: object): null {
    syncRerunWanted = true;
    logApp('info', `syncConnectionState: skipped (${message})`, {
      ...data,
      healInFlight: rebuild.running() === 'heal',
    });
    return null;
  }

  async function showTunnel({ onNativeConnected }: SyncOptions): Promise<boolean> {
    rebuild.showTunnel(true);
    onNativeConnected?.();
    events.announce('found');
    // The check below watches the counters, which the engine tells only when it is asked to.
    await traffic.attachTrafficListener();
    if (!store.get().isVpnConnected) return false;
    if (!(await validation.validateTunnel())) return false;
    const { connectedRegion, connectedNodeName, selectedRegion } = store.get();
    if (connectedRegion === null) {
      const name = connectedNodeName ?? shownRows(context).find(({ id }) => id === selectedRegion)?.name ?? null;
      // While the tunnel was down, the user may have picked another row.
      const node = reconnectManager.supervisedNode ?? { regionId: selectedRegion, nodeName: name };
      store.set({ connectedRegion: node.regionId, connectedNodeName: node.nodeName });
    }
    return true;
  }

  /** For a tunnel that is on its way up or down: nobody else would tell the screen where it has arrived. */
  function lookAgain(until = clock.now() + LOOK_AGAIN_FOR_MS): void {
    if (clock.now() + LOOK_AGAIN_EVERY_MS > until) return;
    nextLook.set(
      LOOK_AGAIN_EVERY_MS,
      () => void syncQuietly({ onNativeConnected: inputs.get().warmResume.confirm }, until),
    );
  }

  async function sync(options: SyncOptions, lookUntil?: number): Promise<boolean | null> {
    const { retryOnDisconnected = false } = options;
    if (store.get().isSwitchingNode) {
      const data = { retryOnDisconnected, ...switchFacts(context) };
      logApp('info', 'syncConnectionState: skipped (node switch in-flight)', data);
      return null;
    }
    if (isEngineInHand(context)) return standBack('member rebuild in-flight', { retryOnDisconnected });
    const status = await readSettledStatus(context, retryOnDisconnected);
    if (!held.isLive) return null;
    const isUp = status === 'connected';
    // The last attempt may have left a dead tunnel. Only the supervisor's own check can tell that it works by now.
    if (isUp && reconnectManager.state === 'failed') return null;
    if (isUp && rebuild.isBuilding()) {
      // The run's own tunnel is looked at once it is up.
      syncRerunWanted = true;
      options.onNativeConnected?.();
      return true;
    }
    const isOurs = rebuild.running() !== 'close' && !isIsolatedTestInFlight();
    if (isUp && isOurs) return showTunnel(options);
    if (isEngineInHand(context)) return standBack('member rebuild started during status read', { status });
    if (!TERMINAL_STATUSES.includes(status)) {
      logApp('warn', 'syncConnectionState: native status 非 terminal，保留現有 UI', { status });
      lookAgain(lookUntil);
      return null;
    }
    // A supervisor that is at work may bring it back.
    if (store.get().isVpnConnected || isCloseInDoubt) rebuild.noteFoundDown(reconnectManager.state === 'idle');
    if (retryOnDisconnected && !orphanReapDone && !store.get().isSwitchingNode && currentBrand() === 'veltrane') {
      orphanReapDone = true;
      void reapOrphanTunnel(context);
    }
    return false;
  }

  async function syncQuietly(options: SyncOptions, lookUntil?: number): Promise<boolean | null> {
    try {
      return await sync(options, lookUntil);
    } catch (error) {
      const { selectedRegion, connectedRegion } = store.get();
      logApp('error', 'syncConnectionState: unexpected exception swallowed (fix-516 diagnostic)', {
        errorMessage: errorMessage(error),
        errorStack: error instanceof Error ? error.stack : null,
        platform: 'android',
        platformVersion: String(appInfo.osVersion() ?? ''),
        ...switchFacts(context),
        selectedRegion,
        connectedRegion,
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
    void syncQuietly({ onNativeConnected: inputs.get().warmResume.confirm });
  }

  const start = (): Stop =>
    stopAll(
      events.on('rebuildEnded', rerunIfOwed),
      // A tunnel may be up all the same: one that came up meanwhile, or one whose close has failed.
      events.on('rebuildEnded', ({ road, isKept }) => {
        if (road === 'test' || (road === 'first_connect' && !isKept)) lookAgain();
      }),
      events.on('closed', () => void (isCloseInDoubt = false)),
      events.on('opened', () => void (isCloseInDoubt = false)),
      events.on('closeFailed', () => {
        isCloseInDoubt = true;
        // Until the next look nobody knows.
        rebuild.noteAway();
        lookAgain();
      }),
      nextLook.clear,
    );

  const syncConnectionState: SyncConnectionState = syncQuietly;
  return { syncConnectionState, start };
}
