import { onAppStateChange } from '@/platform/app-state';
import { stopAll, type Stop } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import type { SyncConnectionState } from './sync';

/** The member comes to the dashboard or leaves it, inside the app and with the whole app. */
export function createPresence({ store, held, inputs, events, actions }: DashboardContext, sync: SyncConnectionState) {
  async function returnToForeground(): Promise<void> {
    const { warmResume } = inputs.get();
    const { isVpnConnected, isVpnBusy } = store.get();
    const isResuming = warmResume.begin(isVpnConnected && !isVpnBusy);
    const isUp = await sync({
      retryOnDisconnected: true,
      ...(isResuming && { onNativeConnected: warmResume.confirm }),
    });
    if (isResuming && !isUp) warmResume.recover();
    if (isUp && connectionManager.isCurrentlyConnected()) connectionManager.resume();
  }

  function handleAppStateChange(state: string): void {
    const wasActive = held.appStateNow === 'active';
    held.appStateNow = state;
    vedo().handleVpnConsentAppStateChange(state);
    if (state === 'background' || state === 'inactive') {
      inputs.get().warmResume.cancel();
      actions.notices.cancelQuickLoginEnablePrompt();
      connectionManager.pause();
    } else if (state === 'active') {
      void returnToForeground();
      actions.notices.scheduleQuickLoginEnablePrompt();
    }
    events.announce('appState', { state, wasActive });
  }

  return {
    handleFocus(): void {
      held.isFocused = true;
      actions.notices.scheduleQuickLoginEnablePrompt();
      void sync({ retryOnDisconnected: true });
      events.announce('focus');
    },

    handleBlur(): void {
      held.isFocused = false;
      actions.notices.cancelQuickLoginEnablePrompt();
    },

    start: (): Stop => stopAll(onAppStateChange(handleAppStateChange), actions.notices.cancelQuickLoginEnablePrompt),
  };
}
