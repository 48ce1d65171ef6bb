import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { createMemberAutoRecover } from '@/utils/member-connection/auto-recover';
import { getNetInfoModule } from '@/utils/network-state';
import type { DashboardContext } from '../context';
import { connectGateOf } from '../plan/derived';
import { selectedNodeId } from '../state';

/** After a reconnect has given up, one connect follows by itself as soon as there is a network. */
export function createAutoRecover({ store, held, clock, events, rebuild, actions }: DashboardContext) {
  function preflight(): string | null {
    const state = store.get();
    // The app has come to the front, and its screen comes next.
    if (!held.hasScreen) return 'busy';
    if (!held.isFocused) return 'not_focused';
    if (state.isVpnConnected) return 'already_connected';
    if (rebuild.running()) return 'busy';
    const { blocked, reason } = connectGateOf(state);
    return blocked ? `gate_${reason}` : null;
  }

  const memberAutoRecover = createMemberAutoRecover({
    clock,
    subscribe: (listener) => getNetInfoModule()?.addEventListener(listener) ?? null,
    fetchState: async () => (await getNetInfoModule()?.fetch()) ?? null,
    isForeground: () => held.appStateNow !== 'background',
    preflight,
    onFire(nodeId) {
      actions.view.dismissConnErrorOverlay();
      void actions.connect.handleStart({ nodeId });
    },
    onMarker: (name, fields) => logApp('info', `[VPN599] ${name}`, fields),
  });

  /** A member who picks another node does not want the lost one back. Leaving the choice to the app is no pick. */
  function cancelOnPick(): Stop {
    let picked = selectedNodeId(store.get());
    return store.watch(selectedNodeId, (nodeId) => {
      if (nodeId === null || nodeId === picked) return;
      picked = nodeId;
      memberAutoRecover.cancel('node_changed');
    });
  }

  const start = (): Stop =>
    stopAll(
      cancelOnPick(),
      events.on('appState', ({ state }) => memberAutoRecover.onAppStateChange(state)),
      events.on('opened', ({ isByMember }) => isByMember && memberAutoRecover.resetRounds()),
      () => memberAutoRecover.cancel('unmount'),
    );

  return { memberAutoRecover, start };
}
