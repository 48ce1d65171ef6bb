import { currentBrand } from '@/utils/backend/runtime-config';
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import type { DashboardContext } from '../context';
import { isConnected } from '../state';

/** A tunnel that cannot be brought back must not keep the phone off the network. */
export function takeDownDeadTunnel({ store, held, inputs, actions }: DashboardContext): Stop {
  let failOpenDone = false;
  const stopWatching = store.watch(
    ({ reconnectState }) => reconnectState,
    (reconnectState) => {
      if (reconnectState === 'connected' || reconnectState === 'idle') failOpenDone = false;
      if (reconnectState !== 'failed') return;
      inputs.get().warmResume.cancel();
      if (currentBrand() !== 'veltrane') return;
      if (store.get().overlay === null) store.set({ overlay: 'connError' });
      if (failOpenDone || held.quotaStopPending) return;
      failOpenDone = true;
      logApp('warn', '[BugB-failopen] kelo 重連耗盡 → 拆除死隧道 fail-open');
      void actions.close.handleStop('fail_open');
    },
  );
  // The page says that the connection is lost, which is wrong once one is up.
  return stopAll(stopWatching, store.watch(isConnected, (isUp) => isUp && actions.view.dismissConnErrorOverlay()));
}
