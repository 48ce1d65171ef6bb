import { stopAll, type Stop } from '@/utils/common/timers';
import { isIsolatedTestInFlight } from '@/utils/diagnostics/isolated-test';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { MemberConnectError } from '@/utils/member-connection/connect';
import { armMemberReconnect, disarmMemberReconnect } from '@/utils/member-connection/network-change';
import { NO_NETWORK } from '@/utils/network-state';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { memberConnectIntent, sessionRoutingMode } from '../state';
import { mayBeAnsweredLater } from './outage';
import { reconnectMember } from './reconnect';

export const RECONNECT_FAILED_TOAST = '会员重连失败，请重新连接';

/** Rebuilds the tunnel when the phone changes between Wi-Fi and cellular. */
export function followNetworkChanges(context: DashboardContext) {
  const { store, held, inputs, events, rebuild, actions } = context;
  /**
   * The tunnel still stands on the network before. A protocol test runs, which may yet fail early and leave the member
   * his tunnel; or the service has not answered while the phone was in his pocket.
   */
  let isOwed = false;
  /** The kind of network when a run began that has not opened a tunnel since. */
  let before: string | null = null;

  /** A tunnel that is given up in the background stays down until the member looks, so it is kept where it can be. */
  const mayWait = (error: unknown): boolean =>
    held.appStateNow === 'background' && rebuild.isBuilding() && mayBeAnsweredLater(error);

  function giveUp(error: unknown): void {
    const code = error instanceof MemberConnectError ? error.errorCode : 'MEMBER_RECONNECT_FAILED';
    logApp('warn', 'member 重連失敗（bounded retry 用盡）', { code });
    void autoReport({ vpnStatus: 'start_failed:android:member_reconnect', lastError: code });
    rebuild.giveUp(error);
    inputs.get().showToast(RECONNECT_FAILED_TOAST, 'error');
  }

  /** A repeat for an owed change is one try at a time, as an outage must not keep the phone awake. */
  async function handleReconnectMember({ isRepeat = false } = {}): Promise<void> {
    const state = store.get();
    // A tunnel that the system or a sign-out has ended is not brought back. A newer change overtakes a running reconnect.
    if (!state.isVpnConnected || (state.running && state.running !== 'reconnect') || hasTerminalCloseSinceLastOpen()) return;
    isOwed = isIsolatedTestInFlight();
    if (isOwed) return;
    // How long the service has not answered on the last network says nothing of this one.
    if (!isRepeat) actions.ticket.startOver();
    const run = rebuild.begin('net_reconnect');
    const preferredNodeId = state.memberConnectedNodeId;
    logApp('info', 'member 網路切換，重建隧道', { network: state.networkType, nodeId: preferredNodeId });
    store.set({ reconnectState: 'reconnecting' });
    try {
      const request = { preferredNodeId, intent: memberConnectIntent(state), routingMode: sessionRoutingMode(state) };
      await reconnectMember(run, request, (error) => isRepeat && mayWait(error));
      if (run.stoppedBy() === 'user_stop') actions.recover.decline('stopped_during_retry');
    } catch (error) {
      if (run.stoppedBy()) return;
      if (!mayWait(error)) return giveUp(error);
      isOwed = true;
      actions.ticket.noteReconnectUnanswered();
    } finally {
      run.end();
    }
  }

  /** Answers whether a change was still owed. */
  function followOwedChange(): boolean {
    if (!isOwed) return false;
    void handleReconnectMember({ isRepeat: true });
    return true;
  }

  /** The system may have ended the tunnel during the test, so the engine is asked first. */
  async function catchUpAfterTest(): Promise<void> {
    if (!isOwed) return;
    const isUp = await actions.follow.syncConnectionState();
    if (isUp && isOwed) await handleReconnectMember();
  }

  const arm = () => armMemberReconnect(() => void handleReconnectMember());

  function rest(): void {
    if (disarmMemberReconnect()) isOwed = true;
    before = store.get().networkType;
  }

  /** The old tunnel is kept, and may stand on a network that the phone has left meanwhile. */
  function resume(): void {
    arm();
    const now = store.get().networkType;
    const hasMoved = [before, now].every((type) => type !== null && !NO_NETWORK.includes(type)) && before !== now;
    if (hasMoved || isOwed) queueMicrotask(() => void handleReconnectMember({ isRepeat: !hasMoved }));
  }

  // The trigger listens on during a reconnect, which the next change overtakes, and during a protocol test.
  // It rests during every other run.
  const start = (): Stop =>
    stopAll(
      events.on('opened', () => {
        isOwed = false;
        before = null;
      }),
      events.on('closed', () => void (isOwed = false)),
      events.on('adopted', arm),
      events.on('rebuildBegan', ({ road }) => road !== 'net_reconnect' && rest()),
      events.on('rebuildEnded', ({ road, isKept }) => {
        if (road === 'test') void catchUpAfterTest();
        else if (road !== 'net_reconnect' && isKept) resume();
      }),
      events.on('closeFailed', arm),
      events.on('lost', disarmMemberReconnect),
      disarmMemberReconnect,
    );

  return { followOwedChange, start };
}
