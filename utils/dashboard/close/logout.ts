import { logApp } from '@/utils/logger';
import { resetMemberNodeCooldown } from '@/utils/member-connection/node-cooldown';
import type { DashboardContext } from '../context';

/** The sign-out of a layout that offers one on the dashboard itself. The app then leads to the sign-in screen. */
export const logoutActions = ({ store, inputs, actions }: DashboardContext) => ({
  handleLogout: () => store.set({ logoutConfirmVisible: true }),
  cancelLogout: () => store.set({ logoutConfirmVisible: false }),

  async confirmLogout() {
    store.set({ logoutBusy: true, logoutConfirmVisible: false });
    try {
      actions.recover.cancelAutoRecover('logout');
      logApp('log', '用戶登出');
      resetMemberNodeCooldown();
      await inputs.get().signOut();
    } catch (error) {
      logApp('error', '登出失敗', error);
      inputs.get().showToast(error instanceof Error ? error.message : '登出失敗，請稍後再試', 'error');
    } finally {
      store.set({ logoutBusy: false });
    }
  },
});
