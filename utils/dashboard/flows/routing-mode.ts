import { BRAND_FEATURES } from '@/utils/brand';
import { logApp } from '@/utils/logger';
import { commitLivestreamSessionSnapshot } from '@/utils/routing/content-reach';
import {
  displayedRoutingMode,
  markEffectiveRoutingMode,
  MODE_BUSY_TOAST,
  setPreferredRoutingMode,
} from '@/utils/routing/mode';
import type { Flow } from '../context';

/** The member's choice between smart and global routing, and the mode of the running tunnel. */
export const routingModeFlow: Flow<'markEffectiveMode' | 'handleKeloSelectRoutingMode'> = ({ store, inputs }) => ({
  markEffectiveMode(mode, source, attemptId) {
    store.set({ effectiveRoutingMode: mode });
    markEffectiveRoutingMode(mode, source, attemptId);
    commitLivestreamSessionSnapshot(mode);
  },

  handleKeloSelectRoutingMode(mode) {
    const { isVpnConnected, effectiveRoutingMode, preferredRoutingMode } = store.get();
    const shown = displayedRoutingMode(isVpnConnected, effectiveRoutingMode, preferredRoutingMode);
    if (!BRAND_FEATURES.connectionMode || mode === shown) return;
    // Until a running tunnel can change its mode, it counts as busy.
    if (isVpnConnected) return inputs.get().showToast(MODE_BUSY_TOAST, 'info');
    store.set({ preferredRoutingMode: mode });
    setPreferredRoutingMode(mode);
    logApp('info', '[ConnMode] preferred_changed_offline', { mode });
  },
});
