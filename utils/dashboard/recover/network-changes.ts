import { stopAll, type Stop } from '@/utils/common/timers';
import { isIsolatedTestInFlight } from '@/utils/diagnostics/isolated-test';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { MemberConnectError } from '@/utils/member-connection/connect';
import { armMemberReconnect, disarmMemberReconnect } from '@/utils/member-connection/network-change';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { memberConnectIntent, sessionRoutingMode } from '../state';
import { reconnectMember } from './reconnect';

export const RECONNECT_FAILED_TOAST = '会员重连失败，请重新连接';
const NO_NETWORK = ['none', 'unknown'];

/** Rebuilds the tunnel when the phone changes between Wi-Fi and cellular. */
export function followNetworkChanges(context: DashboardContext): Stop {
  const { store, inputs, events, rebuild, actions } = context;
  /** The network changed under a protocol test, which may yet fail early and leave the member his tunnel. */
  let isOwed = false;
  /** The kind of network when a run began that has not opened a tunnel since. */
  let before: string | null = null;

  function giveUp(error: unknown): void {
    const code = error instanceof MemberConnectError ? error.errorCode : 'MEMBER_RECONNECT_FAILED';
    logApp('warn', 'member 重連失敗（bounded retry 用盡）', { code });
    void autoReport({ vpnStatus: 'start_failed:android:member_reconnect', lastError: code });
    rebuild.giveUp(error);
    inputs.get().showToast(RECONNECT_FAILED_TOAST, 'error');
  }

  async function handleReconnectMember(): Promise<void> {
    const state = store.get();
    // A tunnel that the system or a sign-out has ended is not brought back. A newer change overtakes a running reconnect.
    if (!state.isVpnConnected || (state.running && state.running !== 'reconnect') || hasTerminalCloseSinceLastOpen()) return;
    isOwed = isIsolatedTestInFlight();
    if (isOwed) return;
    const run = rebuild.begin('net_reconnect');
    const preferredNodeId = state.memberConnectedNodeId;
    logApp('info', 'member 網路切換，重建隧道', { network: state.networkType, nodeId: preferredNodeId });
    store.set({ reconnectState: 'reconnecting' });
    try {
      const request = { preferredNodeId, intent: memberConnectIntent(state), routingMode: sessionRoutingMode(state) };
      await reconnectMember(run, request);
      if (run.stoppedBy() === 'user_stop') actions.recover.decline('stopped_during_retry');
    } catch (error) {
      if (!run.stoppedBy()) giveUp(error);
    } finally {
      run.end();
    }
  }

  /** The system may have ended the tunnel during the test, so the engine is asked first. */
  async function catchUpAfterTest(): Promise<void> {
    if (!isOwed) return;
    const isUp = await actions.follow.syncConnectionState();
    if (isUp && isOwed) await handleReconnectMember();
  }

  const arm = () => armMemberReconnect(() => void handleReconnectMember());

  function rest(): void {
    disarmMemberReconnect();
    before = store.get().networkType;
  }

  /** The old tunnel is kept, and may stand on a network that the phone has left meanwhile. */
  function resume(): void {
    arm();
    const now = store.get().networkType;
    const hasMoved = [before, now].every((type) => type !== null && !NO_NETWORK.includes(type)) && before !== now;
    if (hasMoved) queueMicrotask(() => void handleReconnectMember());
  }

  // The trigger listens on during a reconnect, which the next change overtakes, and during a protocol test.
  // It rests during every other run.
  return stopAll(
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
}
