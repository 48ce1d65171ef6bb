/*
 * Keeps two modes apart: the one the member prefers and the one the running tunnel has. The
 * preference changes by his choice or when it is recalled at the start. The mode in force follows
 * the tunnel: it is set when one opens and becomes null when the connection is gone.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { stopAll, type Stop } from '@/utils/common/timers';
import {
  commitLivestreamSessionSnapshot,
  fetchAndApplyContentReachConfig,
  hydrateLivestreamReachSites,
} from '@/utils/routing/content-reach';
import {
  hydratePreferredRoutingMode,
  markEffectiveRoutingMode,
  setPreferredRoutingMode,
  type RoutingMode,
  type RoutingModeSource,
} from '@/utils/routing/mode';
import type { DashboardContext } from '../context';
import { ROADS } from '../rebuild/roads';
import { recall } from '../recall';
import { isConnected } from '../state';

export function setPreferredMode({ store }: DashboardContext, mode: RoutingMode): void {
  // The store and the routing module each hold the preference, so both are written together.
  store.set({ preferredRoutingMode: mode });
  setPreferredRoutingMode(mode);
}

/** Keeps the member's choice between smart and global routing, and the mode of the running tunnel. */
export function followRoutingMode({ store, held, events }: DashboardContext): Stop {
  function markEffectiveMode(mode: RoutingMode | null, source: RoutingModeSource, attemptId?: string): void {
    store.set({ effectiveRoutingMode: mode });
    markEffectiveRoutingMode(mode, source, attemptId);
    commitLivestreamSessionSnapshot(mode);
  }

  if (BRAND_FEATURES.connectionMode) {
    recall('routingMode', async () => {
      const preferredRoutingMode = await hydratePreferredRoutingMode();
      // The stored preference arrives later, when the dashboard may already be gone; then the
      // store is left alone.
      if (held.isLive) store.set({ preferredRoutingMode });
    });
    // The fetch waits for the stored sites, and does not run if reading them fails.
    recall('contentReach', () => hydrateLivestreamReachSites().then(() => fetchAndApplyContentReachConfig()));
  }

  // The tunnel of an earlier sign-in may have ended with it.
  if (!store.get().isVpnConnected) markEffectiveMode(null, 'disconnect');

  return stopAll(
    events.on('opened', ({ road, routingMode, attemptId }) =>
      markEffectiveMode(routingMode, ROADS[road].modeSource, attemptId),
    ),
    store.watch(isConnected, (isUp) => {
      if (!isUp) markEffectiveMode(null, 'disconnect');
    }),
  );
}
