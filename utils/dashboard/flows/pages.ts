import { BRAND_FEATURES } from '@/utils/brand';
import { asFiniteNumber, asRecord, asText } from '@/utils/common/check';
import { getAccountProfile } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import type { Flow } from '../context';

const PUSH_GAP_MS = 600;

/** Where the member is inside the dashboard, and what each page wants when he gets there. */
export const pagesFlow: Flow<
  | 'showPage'
  | 'goHome'
  | 'openKeloSettings'
  | 'handleKeloOpenServers'
  | 'openConnectionMode'
  | 'closeOverlay'
  | 'dismissConnErrorOverlay'
  | 'reconnectAfterError'
  | 'switchServerAfterError'
  | 'regenerateConfig'
  | 'openDeviceManagement'
  | 'pushRouteOnce'
> = ({ store, held, clock, inputs, actions }) => {
  async function readAccountProfile(): Promise<void> {
    const { ok, data } = await callWithMemberAuth(getAccountProfile);
    // The next visit asks again.
    if (store.get().page !== 'settings') return;
    const profile = ok ? asRecord(data) : null;
    const tierName = asText(profile?.['tierName']) ?? '';
    const downloadLimitMbps = asFiniteNumber(profile?.['downloadLimitMbps']) ?? 0;
    store.set({ accountProfile: profile && { tierName, downloadLimitMbps } });
  }

  const arrivals = {
    home() {
      actions.performFreeTrafficRefresh('tab_home');
      actions.refreshNodeListThrottled('tab_home');
    },
    servers: () => void actions.loadNodeList(),
    settings: () => void (BRAND_FEATURES.memberAuthEnabled && readAccountProfile()),
  };

  const closeOverlay = () => store.set({ overlay: null });

  return {
    showPage(page) {
      if (store.get().page === page) return;
      store.set({ page });
      arrivals[page]();
    },

    goHome: () => actions.showPage('home'),
    openKeloSettings: () => actions.showPage('settings'),
    handleKeloOpenServers: () => actions.showPage('servers'),
    openConnectionMode: () => store.set({ overlay: 'connectionMode' }),
    closeOverlay,

    dismissConnErrorOverlay() {
      if (store.get().overlay === 'connError') closeOverlay();
    },

    reconnectAfterError() {
      closeOverlay();
      void actions.handleStart();
    },

    switchServerAfterError() {
      closeOverlay();
      actions.handleKeloOpenServers();
    },

    async regenerateConfig() {
      actions.goHome();
      await actions.loadNodeList({ fresh: true });
      const { showToast } = inputs.get();
      if (held.isNodeListLoaded) showToast('已刷新连接配置', 'success');
      else showToast('刷新失败，请稍后再试', 'error');
    },

    openDeviceManagement() {
      actions.goHome();
      actions.pushRouteOnce('/(app)/device-management');
    },

    pushRouteOnce(path) {
      if (held.isPushLocked) return;
      held.isPushLocked = true;
      clock.setTimer(() => void (held.isPushLocked = false), PUSH_GAP_MS);
      inputs.get().router.push(path);
    },
  };
};
