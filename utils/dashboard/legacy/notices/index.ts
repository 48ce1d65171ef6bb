import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES, brandDisplayName } from '@/utils/brand';
import { stopAll } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { showBrandedAlert } from '@/utils/notices/prompt';
import type { DashboardContext } from '../../context';
import { followAndroid16Advisory } from './advisory';
import { offerQuickLogin } from './quick-login-offer';

/** The banners, dialogs and offers of brands without member sign-in, and what the user's answers do. */
export const noticesStory = (context: DashboardContext) => {
  const { store, held, inputs, actions } = context;
  const closeKickModal = () => store.set({ kickModalVisible: false });
  let isKicking = false;

  /** Frees that device's place and connects. Never rejects. */
  async function handleKickDevice(deviceId: string): Promise<void> {
    // One free place is enough: a second tap would throw out a second device, or fail for the one that has gone.
    if (isKicking) return;
    isKicking = true;
    try {
      await apiFetch(apiRoutes[ROUTE_KEYS.deviceKickRoute], { deviceId }).finally(() => (isKicking = false));
      closeKickModal();
      // The user may have signed out meanwhile.
      if (held.isLive) await actions.connect.handleStart();
    } catch (error) {
      logApp('error', '踢掉裝置失敗', error);
      inputs.get().showToast('踢掉失败，请稍后再试', 'error');
    }
  }

  function handleUpgrade(): void {
    if (!BRAND_FEATURES.enableAnonymousUpgrade) {
      return void showBrandedAlert({ title: '請聯繫管理員', message: `${brandDisplayName()}帳號由後台建立與管理` });
    }
    if (inputs.get().isAnonymous) return store.set({ upgradeFormVisible: true });
    void showBrandedAlert({ title: '敬請期待', message: '付費升級功能即將推出，請持續關注' });
  }

  return {
    handleKickDevice,
    closeKickModal,
    handleUpgrade,
    closeUpgradeForm: () => store.set({ upgradeFormVisible: false }),
    dismissVendorReject: () => store.set({ vendorReject: null }),
    start: () => stopAll(followAndroid16Advisory(context), offerQuickLogin(context)),
  };
};
