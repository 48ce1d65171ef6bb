import { setApiRouteVpnUp } from '@/utils/backend/fetch';
import { stopAll, type Stop } from '@/utils/common/timers';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import { isConnected } from '../state';
import { createFirstSync } from './first-sync';
import { followNetwork } from './network';
import { watchLiveness } from './liveness';
import { createPresence } from './presence';
import { createPublicIpFollower } from './public-ip';
import { countSeconds } from './seconds';
import { createSync } from './sync';
import { createTraffic } from './traffic';
import { createValidation } from './validate';

function tellApiRouting({ store }: DashboardContext): Stop {
  setApiRouteVpnUp(store.get().isVpnConnected);
  return stopAll(store.watch(isConnected, setApiRouteVpnUp), () => {
    // The end of a session closes the tunnel without the dashboard, and the next sign-in needs its own way.
    if (hasTerminalCloseSinceLastOpen()) setApiRouteVpnUp(false);
  });
}

function noteConnectedNode({ store, events }: DashboardContext): Stop {
  return stopAll(
    store.watch(
      ({ memberConnectedNodeId }) => memberConnectedNodeId,
      (nodeId) => {
        if (nodeId === null) return;
        recordExitSnapshot({ nodeId });
        store.set({ lastMemberNodeId: nodeId });
      },
    ),
    // A close has emptied the record, and the next tunnel may be on the same node.
    events.on('opened', ({ nodeId }) => recordExitSnapshot({ nodeId })),
  );
}

/** Keeps the dashboard in line with the engine: whether a tunnel is up, since when, and what goes through it. */
export const followStory = (context: DashboardContext) => {
  const traffic = createTraffic(context);
  const validation = createValidation(context);
  const sync = createSync(context, traffic, validation);
  const firstSync = createFirstSync(context, sync.syncConnectionState);
  const publicIp = createPublicIpFollower(context);
  const presence = createPresence(context, sync.syncConnectionState);
  return {
    lastSyncOutcome: firstSync.lastSyncOutcome,
    handleFocus: presence.handleFocus,
    handleBlur: presence.handleBlur,
    attachTrafficListener: traffic.attachTrafficListener,
    expectTrafficReset: traffic.expectTrafficReset,
    /** Shows what the engine does now, and answers whether a tunnel is up: null when nobody can tell. Never rejects. */
    syncConnectionState: () => sync.syncConnectionState({}),
    /** A check of the tunnel's traffic has passed. */
    noteVerified: validation.noteVerified,
    refetchPublicIpSoon: publicIp.refetchPublicIpSoon,
    start: () =>
      stopAll(
        followNetwork(context),
        tellApiRouting(context),
        countSeconds(context, traffic.totals),
        watchLiveness(context, sync.syncConnectionState),
        noteConnectedNode(context),
        ...[traffic, validation, sync, publicIp, presence, firstSync].map((part) => part.start()),
      ),
  };
};
