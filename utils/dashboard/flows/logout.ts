import { logApp } from '@/utils/logger';
import { resetMemberNodeCooldown } from '@/utils/member-connection/node-cooldown';
import type { Flow } from '../context';

/** The sign-out of a layout that offers one on the dashboard itself. The app then leads to the sign-in screen. */
export const logoutFlow: Flow<'handleLogout' | 'confirmLogout'> = ({ store, inputs, actions }) => ({
  handleLogout: () => store.set({ logoutConfirmVisible: true }),

  async confirmLogout() {
    store.set({ logoutBusy: true, logoutConfirmVisible: false });
    try {
      actions.cancelMemberAutoRecover('logout');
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
