import { connectionManager } from '@/utils/connection-manager';
import { vedo } from '@/utils/tunnel/engine';
import type { Flow } from '../context';

/** What happens when the member comes to the dashboard or leaves it, inside the app and with the whole app. */
export const presenceFlow: Flow<'handleFocus' | 'handleBlur' | 'handleAppStateChange'> = ({
  store,
  held,
  inputs,
  actions,
}) => {
  async function returnToForeground(): Promise<void> {
    const { warmResume } = inputs.get();
    const { isVpnConnected, isVpnBusy } = store.get();
    const isResuming = warmResume.begin(isVpnConnected && !isVpnBusy);
    const isUp = await actions.syncConnectionState({
      retryOnDisconnected: true,
      ...(isResuming && { onNativeConnected: warmResume.confirm }),
    });
    if (isResuming && !isUp) warmResume.recover();
    if (isUp && connectionManager.isCurrentlyConnected()) connectionManager.resume();
  }

  return {
    handleFocus() {
      held.isFocused = true;
      actions.scheduleQuickLoginEnablePrompt();
      void actions.syncConnectionState({ retryOnDisconnected: true });
      actions.refreshNodeListThrottled('focus');
      actions.performFreeTrafficRefresh();
    },

    handleBlur() {
      held.isFocused = false;
      actions.cancelQuickLoginEnablePrompt();
    },

    handleAppStateChange(state) {
      const wasActive = held.appStateNow === 'active';
      held.appStateNow = state;
      actions.noteAutoRecoverAppState(state);
      vedo().handleVpnConsentAppStateChange(state);
      actions.setMemberRtForeground(state === 'active');
      if (state === 'background' || state === 'inactive') {
        inputs.get().warmResume.cancel();
        actions.cancelQuickLoginEnablePrompt();
        connectionManager.pause();
      }
      if (state !== 'active') return;
      void returnToForeground();
      actions.refreshNodeListThrottled('foreground');
      actions.renewMemberTicketIfDue();
      actions.recheckDeferredVpn413OnForeground();
      actions.scheduleQuickLoginEnablePrompt();
      if (!wasActive) actions.performFreeTrafficRefresh('foreground');
    },
  };
};
