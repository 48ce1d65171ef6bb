import { currentBrand } from '@/utils/backend/runtime-config';
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import type { DashboardContext } from '../context';
import { isConnected } from '../state';

/** A tunnel that cannot be brought back must not keep the phone off the network. */
export function takeDownDeadTunnel({ store, held, inputs, events, actions }: DashboardContext): Stop {
  let failOpenDone = false;
  /** A close that fails is tried once more: the app would take the tunnel that it leaves for a working one. */
  let mayRetry = false;
  const takeDown = () => void actions.close.handleStop('fail_open');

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
      mayRetry = true;
      takeDown();
    },
  );

  function retry(): void {
    if (!mayRetry || held.lastStopCause !== 'fail_open') return;
    mayRetry = false;
    // The failed close has let go of the tunnel by then.
    queueMicrotask(takeDown);
  }
  // The page says that the connection is lost, which is wrong once one is up.
  return stopAll(
    stopWatching,
    events.on('closeFailed', retry),
    events.on('closed', () => void (mayRetry = false)),
    store.watch(isConnected, (isUp) => isUp && actions.view.dismissConnErrorOverlay()),
  );
}
