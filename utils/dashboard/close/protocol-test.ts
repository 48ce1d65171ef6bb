import type { Stop } from '@/utils/common/timers';
import { onIsolatedTest } from '@/utils/diagnostics/isolated-test';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { DashboardContext } from '../context';
import { leavePresence } from './close';

/** The protocol test puts its own tunnel in the place of the member's. That ends his connection for good. */
export function giveWayToProtocolTest(context: DashboardContext): Stop {
  const { store, inputs, events, rebuild, actions } = context;

  function letGo(): void {
    actions.recover.cancelAutoRecover('user_stop');
    inputs.get().warmResume.cancel();
    reconnectManager.stop();
    const run = rebuild.beginClose();
    rebuild.noteClosed('diagnostic_isolated', true);
    run.end();
    void leavePresence();
  }

  return onIsolatedTest((moment) => {
    if (moment === 'takesTunnel') return letGo();
    // A run that is still under way tells of its own end.
    if (!rebuild.running()) events.announce('rebuildEnded', { road: 'test', isKept: store.get().isVpnConnected });
  });
}
