import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { reconnectManager } from '@/utils/reconnect-manager';
import { vedo } from '@/utils/tunnel/engine';
import { cancelRenewWake, withTimerWindow } from '@/utils/tunnel/timer-window';
import { runTunnelOp, safeStopVpn, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import type { StopCause } from '../held';
import { isVpnBusy } from '../state';

const SLOW_STOP_MS = 8_000;
/** Enough for every step of a close to run out of its time while the phone sleeps. */
const TIMER_WINDOW_MS = 60_000;
const STOP_FAILED_TOAST = '停止失敗，重試中';

/** Closes for these reasons end the connection for good. */
const TERMINAL_REASONS = ['user_disconnect', 'quota_expired', 'logout'];

async function stopForGood(reason: string): Promise<void> {
  const result = await safeStopVpn(reason, 'terminal_down');
  if (!result.ok) throw Object.assign(new Error(`safe stop failed: ${result.code}`), { result });
}

function stopEngine(reason: string, isTerminal: boolean): Promise<unknown> {
  const wait = { waitMs: TUNNEL_CLOSE_WAIT_MS };
  if (isTerminal) return runTunnelOp('close_terminal', () => stopForGood(reason), wait);
  return runTunnelOp('close_nonterminal', () => vedo().close(), wait);
}

export async function leavePresence(): Promise<void> {
  try {
    await connectionManager.disconnect();
    logApp('log', '設備在線狀態已斷開');
  } catch (error) {
    logApp('error', '設備在線狀態斷開失敗', error);
  }
}

export function closeActions(context: DashboardContext) {
  const { store, held, clock, inputs, events, rebuild, actions } = context;

  /** Rejects when the tunnel cannot be shown to be down; it then still counts as up. */
  async function closeVpn(reason = 'unknown'): Promise<void> {
    const isTerminal = TERMINAL_REASONS.includes(reason);
    logApp('info', 'closeVpn: native close start', { reason, platform: 'android' });
    fireMarker('vpn72-close-caller-attribution', { callerTag: `closeVpn:${reason}`, platform: 'android' });
    // Any other close is a step of a run that opens again.
    const run = isTerminal ? rebuild.beginClose() : null;
    const slow = clock.setTimer(() => inputs.get().showToast('停止時間較長，仍在確認中', 'info'), SLOW_STOP_MS);
    try {
      const stop = () => stopEngine(reason, isTerminal);
      await withTimerWindow(`close_${reason}`, TIMER_WINDOW_MS, stop).finally(() => clock.clearTimer(slow));
      rebuild.noteClosed(reason, isTerminal);
      logApp('info', 'closeVpn: native close completed and verified', { reason, platform: 'android' });
      // The end of the sign-in has done so itself, and the next one may have a connection by now.
      if (held.isLive) await leavePresence();
    } catch (error) {
      logApp('error', '本機 VPN 關閉失敗（保留 connected UI）', { reason, error: errorMessage(error) });
      inputs.get().showToast(STOP_FAILED_TOAST, 'error');
      if (run?.isNewest() !== false) events.announce('closeFailed');
      throw error;
    } finally {
      run?.end();
    }
  }

  async function handleStop(cause: StopCause = 'user'): Promise<void> {
    if (cause === 'user') actions.recover.cancelAutoRecover('user_stop');
    inputs.get().warmResume.cancel();
    if (isVpnBusy(store.get())) return;
    store.set({ reconnectState: 'idle', retryCount: 0, memberSwitchTarget: null });
    held.sessionGeneration += 1;
    held.lastStopCause = cause;
    reconnectManager.stop();
    cancelRenewWake('user_stop');
    events.announce('stopRequested');
    logApp('info', 'VPN 中斷開始');
    try {
      await closeVpn('user_disconnect');
      logApp('info', 'VPN 中斷成功，closeVpn 完成');
      logApp('log', 'VPN 停止完成');
    } catch (error) {
      // The member was told, and may try again.
      logApp('error', 'VPN 停止失敗', error);
    }
  }

  return { closeVpn, handleStop, handleUserDisconnect: () => handleStop() };
}
