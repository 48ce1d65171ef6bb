import { onAppStateChange } from '@/platform/app-state';
import { setApiRouteVpnUp } from '@/utils/backend/fetch';
import { currentBrand } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { tokenManager } from '@/utils/credentials/token-manager';
import { clearMemberRenewalCooldownExpiredHandler, setMemberRenewalCooldownExpiredHandler } from '@/utils/credentials/token-refresh';
import { logApp } from '@/utils/logger';
import { provideReportSources } from '@/utils/logs/report';
import { setMemberTicketIssuedObserver } from '@/utils/member-connection/connect';
import { hydrateMemberNodeCooldown } from '@/utils/member-connection/node-cooldown';
import { reconnectManager } from '@/utils/reconnect-manager';
import { fetchAndApplyContentReachConfig, hydrateLivestreamReachSites } from '@/utils/routing/content-reach';
import { hydratePreferredRoutingMode } from '@/utils/routing/mode';
import { reportInstallOnce, shortDeviceId } from '@/utils/telemetry/install-report';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import { memberAccountOf } from './account';
import { readBalanceCache } from './balance-cache';
import type { DashboardContext } from './context';
import { countMount, countUnmount } from './mounts';
import { startReactions } from './reactions';
import { fireManualReportUiSnapshot, registerManualReportUiSnapshotCallback } from './report-snapshot';
import type { Stop } from './timers';

const INITIAL_SYNC_HARD_TIMEOUT_MS = 4_500;

/** Asks the engine whether a tunnel is up already. The connect button waits for the answer, but not for ever. */
function syncAtStart({ store, held, clock, actions }: DashboardContext): Stop {
  const finish = (outcome: typeof held.lastSyncOutcome, cause: string) => {
    held.lastSyncOutcome = outcome;
    store.set({ isInitialSyncing: false });
    if (held.isMounted) actions.emitUiStateSnapshot('sync_resolved', cause);
  };
  const late = clock.setTimer(() => finish('timeout', 'hard_timeout_4500ms'), INITIAL_SYNC_HARD_TIMEOUT_MS);
  void actions.syncConnectionState({ retryOnDisconnected: true }).then((isUp) => {
    clock.clearTimer(late);
    finish(isUp ? 'connected' : 'disconnected', 'sync_finally');
  });
  return () => clock.clearTimer(late);
}

/** What is kept on the phone, brought to the screen. Each piece may fail by itself. */
function recall({ store, held, clock }: DashboardContext): void {
  const show = (change: Parameters<typeof store.set>[0]) => {
    if (held.isMounted) store.set(change);
  };
  const pieces: Record<string, () => Promise<unknown>> = {
    deviceId: async () => show({ deviceId: await shortDeviceId() }),
    install: reportInstallOnce,
  };
  if (BRAND_FEATURES.memberAuthEnabled) {
    pieces['cooldowns'] = async () => {
      const accountId = memberAccountOf(await tokenManager.getMemberToken());
      await hydrateMemberNodeCooldown({ brandId: currentBrand(), accountId });
    };
  }
  if (BRAND_FEATURES.connectionMode) {
    pieces['routingMode'] = async () => show({ preferredRoutingMode: await hydratePreferredRoutingMode() });
    pieces['contentReach'] = async () => {
      await hydrateLivestreamReachSites();
      await fetchAndApplyContentReachConfig();
    };
  }
  if (BRAND_FEATURES.promoCode) {
    pieces['balance'] = async () => show({ cachedFreeTraffic: await readBalanceCache(clock.now()) });
  }
  for (const [name, piece] of Object.entries(pieces)) {
    piece().catch((error: unknown) => logApp('warn', '[Dashboard] recall failed', { name, error: errorMessage(error) }));
  }
}

/** Puts a dashboard to work. The returned function ends it and leaves the tunnel as it is. */
export function startDashboard(context: DashboardContext): Stop {
  const { store, held, clock, actions } = context;
  held.isMounted = true;
  held.mountSeq = countMount();
  held.mountedAtMs = clock.now();
  const stopReactions = startReactions(context);
  setApiRouteVpnUp(store.get().isVpnConnected);

  provideReportSources({ fireManualReportUiSnapshot });
  const stops = [
    stopReactions,
    registerManualReportUiSnapshotCallback(actions.emitManualReportSnapshot),
    onAppStateChange(actions.handleAppStateChange),
  ];
  setMemberTicketIssuedObserver(() => actions.resetPnfStreak('ticket_ok'));
  setMemberRenewalCooldownExpiredHandler(actions.handleRenewalCooldownExpired);

  actions.emitUiStateSnapshot('mount', 'dashboard_mount_useeffect');
  recall(context);
  held.lastNodeListLoadAt = clock.now();
  void actions.loadNodeList();
  actions.performFreeTrafficRefresh();
  actions.offerAlwaysOnGuide();
  stops.push(syncAtStart(context));

  return () => {
    held.isMounted = false;
    countUnmount();
    stops.forEach((stop) => stop());
    // The end of a session closes the tunnel without this screen, and the next sign-in needs its own way.
    if (hasTerminalCloseSinceLastOpen()) setApiRouteVpnUp(false);
    setMemberTicketIssuedObserver(null);
    clearMemberRenewalCooldownExpiredHandler(actions.handleRenewalCooldownExpired);
    actions.resetPnfStreak('unmount');
    actions.removeMemberHandlers();
    actions.detachTrafficListener();
    actions.cancelMemberPoolSample();
    actions.cancelPublicIpRefetch();
    actions.endMemberTicketRenewal();
    actions.cancelMemberNodeSync();
    actions.disarmMemberReconnect();
    actions.cancelMemberAutoRecover('unmount');
    actions.cancelQuickLoginEnablePrompt();
    reconnectManager.stop();
    connectionManager.cleanup();
  };
}
