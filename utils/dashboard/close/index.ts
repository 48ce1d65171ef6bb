import { stopAll, type Stop } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { reconnectManager } from '@/utils/reconnect-manager';
import { onSessionEndCloseFailed } from '@/utils/session-end';
import type { DashboardContext } from '../context';
import { closeActions, leavePresence } from './close';
import { takeDownDeadTunnel } from './fail-open';
import { logoutActions } from './logout';
import { giveWayToProtocolTest } from './protocol-test';

/** A sign-out closes the tunnel without the dashboard. When that fails, it is as after a stop that failed. */
const followFailedSignOut = ({ store, events }: DashboardContext): Stop =>
  onSessionEndCloseFailed(() => {
    if (store.get().isVpnConnected) events.announce('closeFailed');
  });

/** Every other close does so itself. */
const leaveWhenFoundDown = ({ events }: DashboardContext): Stop =>
  events.on('closed', ({ reason, isTerminal }) => reason === 'found_down' && isTerminal && void leavePresence());

/** Every way in which the dashboard ends a tunnel. */
export const closeStory = (context: DashboardContext) => ({
  ...closeActions(context),
  ...logoutActions(context),
  start: () =>
    stopAll(
      takeDownDeadTunnel(context),
      followFailedSignOut(context),
      leaveWhenFoundDown(context),
      giveWayToProtocolTest(context),
      () => {
        reconnectManager.stop();
        connectionManager.cleanup();
      },
    ),
});
