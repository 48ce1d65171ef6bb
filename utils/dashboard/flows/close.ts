/*
 * Takes the tunnel down and clears what the dashboard knew about it. A tap on disconnect passes
 * through handleUserDisconnect and handleStop to closeVpn, which stops the engine first and resets
 * the state only after that has succeeded. Terminal reasons also disarm the reconnect, forget the
 * node and notify the service. Other reasons close more lightly, because their caller may open
 * again. A failed stop is thrown to the caller of closeVpn, but handleStop logs it and goes no
 * further.
 */
import { errorMessage } from '@/utils/common/check';
import { wallTimeout } from '@/utils/common/deadline';
import { connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { memberConnectGen, noteMemberTerminalClose, notifyMemberDisconnect, type TerminalClose } from '@/utils/member-connection/session';
import { reconnectManager } from '@/utils/reconnect-manager';
import { vedo } from '@/utils/tunnel/engine';
import { cancelRenewWake, closeAllTimerWindows } from '@/utils/tunnel/timer-window';
import { runTunnelOp, safeStopVpn, TUNNEL_CLOSE_WAIT_MS } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext, Flow } from '../context';

const SLOW_STOP_MS = 8_000;
const NOTICE_WAIT_MS = 3_000;
const STOP_FAILED_TOAST = '停止失敗，重試中';

/** Closes for these reasons end the connection for good. */
const TERMINAL_REASONS = ['user_disconnect', 'quota_expired', 'logout'];

async function stopForGood(reason: string): Promise<void> {
  const result = await safeStopVpn(reason, 'terminal_down');
  // A result that is not ok becomes an error, so closeVpn can treat both ways of stopping alike.
  // The result travels along on the error.
  if (!result.ok) throw Object.assign(new Error(`safe stop failed: ${result.code}`), { result });
}

function stopEngine(reason: string, isTerminal: boolean): Promise<unknown> {
  const wait = { waitMs: TUNNEL_CLOSE_WAIT_MS };
  if (isTerminal) return runTunnelOp('close_terminal', () => stopForGood(reason), wait);
  return runTunnelOp('close_nonterminal', () => vedo().close(), wait);
}

/** Forgets everything about the connection that has ended. */
function reset({ store, held, actions }: DashboardContext, reason: string, isTerminal: boolean): void {
  actions.detachTrafficListener();
  // The connected node is cleared only by a terminal close; after any other one it stays in the
  // store for the caller that opens again.
  store.set({
    isVpnConnected: false,
    softValidationState: 'idle',
    connectedRegion: null,
    connectedNodeName: null,
    memberSwitchTarget: null,
    ...(isTerminal && { memberConnectedNodeId: null }),
  });
  actions.resetPostVpnDiagnostic();
  actions.removeMemberHandlers();
  actions.cancelMemberPoolSample();
  actions.endMemberTicketRenewal();
  actions.noteMemberRtEvent('disconnected');
  actions.cancelMemberNodeSync();
  cancelRenewWake(`close_${reason}`);
  // Lets a later tunnel be adopted; with the flag still set, adoptMemberConnectedSession would
  // stop early.
  held.memberAdopted = false;
  held.concurrentLimitToastShown = false;
  held.softValidationFailures = 0;
  if (!isTerminal) return;
  actions.resetVpn413Session(null);
  actions.applyDeferredMemberNodesClear(reason);
}

async function leavePresence(): Promise<void> {
  // A failure here is only logged. The tunnel is already down, and an error would make closeVpn
  // look like a failed stop.
  try {
    await connectionManager.disconnect();
    logApp('log', '設備在線狀態已斷開');
  } catch (error) {
    logApp('error', '設備在線狀態斷開失敗', error);
  }
}

/** Tells the service, and lets the phone sleep afterwards unless a new connect has begun. */
async function tellService(reason: string, close: TerminalClose): Promise<void> {
  // Remembered before the wait of up to three seconds. If a new connect raises the generation in
  // that time, the timer windows belong to it and must stay open.
  const generation = memberConnectGen();
  try {
    await wallTimeout(notifyMemberDisconnect(reason, close), NOTICE_WAIT_MS, 'vpn635-disconnect');
  } catch {
    // The notice goes on by itself and logs how it ended.
  }
  if (memberConnectGen() === generation) closeAllTimerWindows(`close_${reason}`);
}

export const closeFlow: Flow<'closeVpn' | 'handleStop' | 'handleUserDisconnect'> = (context) => {
  const { store, held, clock, inputs, actions } = context;
  return {
    async closeVpn(reason = 'unknown') {
      // A call without a reason gets "unknown", which is not in the list and therefore closes
      // non-terminally.
      const isTerminal = TERMINAL_REASONS.includes(reason);
      logApp('info', 'closeVpn: native close start', { reason, platform: 'android' });
      fireMarker('vpn72-close-caller-attribution', { callerTag: `closeVpn:${reason}`, platform: 'android' });
      // Noted before the engine is stopped, but handed to the service only after the stop and the
      // reset are through.
      const terminalClose = isTerminal ? noteMemberTerminalClose() : null;
      // A change of the network must not bring back what ends for good.
      if (isTerminal) actions.disarmMemberReconnect();
      // A stop of five seconds shows nothing, one of nine seconds shows this notice once. The
      // timer only informs and does not end the stop; the finally block clears it on success and
      // on failure.
      const slow = clock.setTimer(() => inputs.get().showToast('停止時間較長，仍在確認中', 'info'), SLOW_STOP_MS);
      try {
        await stopEngine(reason, isTerminal);
      } catch (error) {
        logApp('error', '本機 VPN 關閉失敗（保留 connected UI）', { reason, error: errorMessage(error) });
        inputs.get().showToast(STOP_FAILED_TOAST, 'error');
        // Leaves before reset, so the store goes on showing the tunnel as connected.
        throw error;
      } finally {
        clock.clearTimer(slow);
      }
      reset(context, reason, isTerminal);
      logApp('info', 'closeVpn: native close completed and verified', { reason, platform: 'android' });
      await leavePresence();
      // Not awaited, so a slow notice does not hold up the caller. That is also why a new connect
      // can begin while it is still running.
      if (terminalClose) void tellService(reason, terminalClose);
    },

    async handleStop(cause = 'user') {
      // The automatic recovery and the warm resume are called off before the busy check, so a tap
      // cancels them even when the stop itself is refused.
      if (cause === 'user') actions.cancelMemberAutoRecover('user_stop');
      inputs.get().warmResume.cancel();
      if (store.get().isVpnBusy) return;
      store.set({ isVpnBusy: true, reconnectState: 'idle', memberSwitchTarget: null });
      // Raised before the first wait, so work that compares generations can see at once that its
      // session is over.
      held.sessionGeneration += 1;
      reconnectManager.stop();
      actions.noteMemberRtEvent('user-stop');
      // The renewal's timer stays until the tunnel is down: a stop may fail.
      cancelRenewWake('user_stop');
      actions.clearMemberLineUnavailable('disconnected');
      logApp('info', 'VPN 中斷開始');
      try {
        await actions.closeVpn('user_disconnect');
        logApp('info', 'VPN 中斷成功，closeVpn 完成');
        logApp('log', 'VPN 停止完成');
      } catch (error) {
        // The member was told, and may try again.
        logApp('error', 'VPN 停止失敗', error);
      } finally {
        store.set({ isVpnBusy: false });
      }
    },

    async handleUserDisconnect() {
      store.set({ disconnecting: true });
      // handleStop catches a failed close itself, so the disconnecting flag is cleared after one
      // as well.
      await actions.handleStop();
      store.set({ disconnecting: false });
    },
  };
};
