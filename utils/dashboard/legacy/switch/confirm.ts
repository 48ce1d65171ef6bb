import { connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';
import { markNodeSwitchInFlight } from '@/utils/probes/public-ip';
import { reconnectManager } from '@/utils/reconnect-manager';
import { checkVersion } from '@/utils/version-check';
import type { DashboardContext } from '../../context';
import { isDashboardBusy } from '../../rebuild/busy';
import type { Run } from '../../rebuild/rebuild';
import { runVpnOperation, startVpnForRegion } from '../connect';
import { shownRows } from '../rows';
import { currentRegion } from './pick';

const FAILURE_WORDS = {
  failureToast: '节点切换失败，请稍后重试或改选其它节点',
  logLabel: 'VPN 節點切換失敗',
  reportStatus: 'switch_failed:android',
};

const LOOK_AGAIN_MS = 500;

type Phase = 'started' | 'completed' | 'aborted' | 'failed';

async function noteVersion(): Promise<void> {
  if ((await checkVersion()) !== 'force_update') return;
  const data = { ref: 'forceupdate-gate-removed-2026-08-06', site: 'veltrane/switchNode' };
  logApp('warn', '[VersionCheck] force_update 但仍允許切節點', data);
}

/** A reconnect keeps the lock until the engine has answered it. The user may be leaving the very node that it tries. */
async function takeLockFromReconnect(run: Run): Promise<number> {
  reconnectManager.stop();
  for (;;) {
    const lock = connectionManager.tryAcquireSwitchLock('dashboard-node-switch');
    if (lock !== 0 || run.stoppedBy()) return lock;
    await run.wait(LOOK_AGAIN_MS);
  }
}

/** Closes the tunnel and connects anew. False when that was refused, or a stop came in between. */
async function move(context: DashboardContext, run: Run, to: number, name: string): Promise<boolean> {
  const { inputs, actions } = context;
  await actions.close.closeVpn('switch_confirm');
  if (run.stoppedBy() || !(await startVpnForRegion(context, to))) return false;
  inputs.get().showToast(`已切換到「${name}」`, 'success');
  logApp('info', 'VPN 節點切換完成', { to });
  return true;
}

export async function confirmSwitchRegion(context: DashboardContext, target?: number): Promise<void> {
  const { store, clock, inputs, rebuild, actions } = context;
  const nodeTo = target ?? store.get().pendingSwitchRegion;
  if (nodeTo === null || isDashboardBusy(context)) return;
  // Nothing is waited for before the switch has begun: it would overrun a stop that came meanwhile.
  void noteVersion();
  const run = rebuild.begin('first_connect', { reason: 'row_switch' });
  const nodeFrom = currentRegion(store.get());
  const startedAt = clock.now();
  const mark = (phase: Phase, elapsedMs: number) =>
    fireMarker('sprint30-switch-progress-shown', { phase, nodeFrom, nodeTo, toastShown: true, elapsedMs });
  store.set({ isSwitchingNode: true, memberSwitchTarget: nodeTo, reconnectState: 'idle', retryCount: 0 });
  markNodeSwitchInFlight(true);
  mark('started', 0);
  let end: Phase = 'failed';
  let lock = 0;
  try {
    const operation = async () => {
      const name = getPublicNodeDisplayName(shownRows(context).find(({ id }) => id === nodeTo));
      inputs.get().showToast(`正在切換到「${name}」，VPN 會短暫斷線，請稍候`, 'info');
      logApp('info', 'VPN 節點切換開始', { from: nodeFrom, to: nodeTo });
      lock = await takeLockFromReconnect(run);
      end = !run.stoppedBy() && (await move(context, run, nodeTo, name)) ? 'completed' : 'aborted';
    };
    await runVpnOperation(context, operation, FAILURE_WORDS);
  } finally {
    store.set({ isSwitchingNode: false, memberSwitchTarget: null });
    markNodeSwitchInFlight(false);
    run.end();
    connectionManager.releaseSwitchLock(lock);
    mark(end, clock.now() - startedAt);
  }
  // Syncs and the check of the new tunnel's traffic have stood back from the switch.
  void actions.follow.syncConnectionState();
}
