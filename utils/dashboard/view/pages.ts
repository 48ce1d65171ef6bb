/*
 * Moves the member between the home, servers and settings pages, opens and closes overlays, and
 * pushes routes that lie outside them. Each page change here goes through `showPage`, which stores
 * the page and then starts what that page wants on arrival, without waiting for it. Route pushes
 * share one lock, and inputs and store are read at the moment of use.
 */
import { asFiniteNumber, asRecord, asText } from '@/utils/common/check';
import { getAccountProfile } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { openReservation } from '@/utils/plans/reservation';
import { OFFLINE_TOAST } from '../connect/failure';
import type { DashboardContext } from '../context';
import type { DashboardPage } from '../state';

const PUSH_GAP_MS = 600;

/** Where the member is inside the dashboard, and what each page wants when he gets there. */
export function pageActions({ store, clock, inputs, actions }: DashboardContext) {
  // One lock serves every path, so a tap on the orders right after one on the logs is dropped too.
  let routerPushLocked = false;

  async function readAccountProfile(): Promise<void> {
    if (actions.lane.name !== 'member') return;
    const { ok, data } = await callWithMemberAuth(getAccountProfile);
    // The next visit asks again.
    if (store.get().page !== 'settings') return;
    // A failed reply replaces an earlier profile with null, so the settings show a dash and not
    // old values.
    const profile = ok ? asRecord(data) : null;
    const tierName = asText(profile?.['tierName']) ?? '';
    // A missing limit becomes 0, which the settings page draws as unlimited.
    const downloadLimitMbps = asFiniteNumber(profile?.['downloadLimitMbps']) ?? 0;
    store.set({ accountProfile: profile && { tierName, downloadLimitMbps } });
  }

  const arrivals = {
    home() {
      actions.plan.performFreeTrafficRefresh('tab_home');
      actions.nodes.refreshNodeListThrottled('tab_home');
    },
    servers: () => void actions.nodes.loadNodeList(),
    settings: () => void readAccountProfile(),
  };

  const closeOverlay = () => store.set({ overlay: null });

  function showPage(page: DashboardPage): void {
    // A tap on the page that is already open asks for nothing again.
    if (store.get().page === page) return;
    store.set({ page });
    arrivals[page]();
  }

  /** A second push within a moment is taken for the same tap. */
  function pushRouteOnce(path: string): void {
    if (routerPushLocked) return;
    routerPushLocked = true;
    // The 600 ms count from the push that went through; a dropped tap does not prolong them.
    clock.setTimer(() => void (routerPushLocked = false), PUSH_GAP_MS);
    inputs.get().router.push(path);
  }

  /** The member finds the home page when he comes back. */
  function leaveSettingsFor(path: string): void {
    showPage('home');
    pushRouteOnce(path);
  }

  return {
    goHome: () => showPage('home'),
    openKeloSettings: () => showPage('settings'),
    handleKeloOpenServers: () => showPage('servers'),
    openConnectionMode: () => store.set({ overlay: 'connectionMode' }),
    closeOverlay,
    disconnect: () => void actions.close.handleUserDisconnect(),

    dismissConnErrorOverlay() {
      // Another overlay may have taken the place of the error by now, and stays open.
      if (store.get().overlay === 'connError') closeOverlay();
    },

    reconnectAfterError() {
      closeOverlay();
      // The page names it.
      void actions.connect.handleStart(undefined, store.get().failedNodeId);
    },

    switchServerAfterError() {
      // The overlay is closed separately, since `showPage` leaves it alone and does nothing at all
      // if the servers are already shown.
      closeOverlay();
      showPage('servers');
    },

    async regenerateConfig() {
      showPage('home');
      await actions.nodes.loadNodeList({ fresh: true });
      // Read after the wait, so that the toast goes through the inputs as they are now. Success is
      // judged by whether a list is loaded, not by a result of the call.
      const { showToast } = inputs.get();
      if (actions.nodes.isNodeListLoaded()) showToast('已刷新连接配置', 'success');
      else showToast(store.get().isOnline ? '刷新失败，请稍后再试' : OFFLINE_TOAST, 'error');
    },

    openReservation() {
      showPage('home');
      void openReservation();
    },

    openDeviceManagement: () => leaveSettingsFor('/(app)/device-management'),
    openAlwaysOnGuide: () => leaveSettingsFor('/(app)/always-on-vpn-guide'),
    openLogs: () => leaveSettingsFor('/(app)/logs'),
    openStore: () => leaveSettingsFor('/(app)/kelo-store'),
    openOrders: () => leaveSettingsFor('/(app)/kelo-orders'),
    // These pushes do not go home first, so the member comes back to the page that he left.
    openUsage: () => pushRouteOnce('/(app)/kelo-usage'),
    openRedeemInput: () => pushRouteOnce('/(app)/redeem-input'),
    openRedeemRecords: () => pushRouteOnce('/(app)/redeem-records'),
  };
}
