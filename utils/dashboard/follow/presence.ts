/*
 * Turns app state changes and dashboard focus into syncs, pauses and announcements. A return to
 * the active state syncs with retries, and the answer decides how a warm resume ends; going
 * inactive or to the background cancels the resume and pauses the connection manager. Focus and
 * app state are kept in the shared held object, written before they are announced, so that
 * listeners already find the new value there.
 */
import { onAppStateChange } from '@/platform/app-state';
import { stopAll, type Stop } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { isVpnBusy } from '../state';
import type { SyncConnectionState } from './sync';

/** The member comes to the dashboard or leaves it, inside the app and with the whole app. */
export function createPresence(context: DashboardContext, sync: SyncConnectionState) {
  const { store, held, inputs, events } = context;

  async function returnToForeground(): Promise<void> {
    const { warmResume } = inputs.get();
    const state = store.get();
    const isResuming = warmResume.begin(state.isVpnConnected && !isVpnBusy(state));
    const isUp = await sync({
      retryOnDisconnected: true,
      ...(isResuming && { onNativeConnected: warmResume.confirm }),
    });
    // A sync that answers null, because nobody can tell, leads to recover just as a plain false
    // does.
    if (isResuming && !isUp) warmResume.recover();
    if (isUp && connectionManager.isCurrentlyConnected()) connectionManager.resume();
  }

  function handleAppStateChange(state: string): void {
    // Read before the next line overwrites it: background to active announces false, active to
    // inactive announces true.
    const wasActive = held.appStateNow === 'active';
    held.appStateNow = state;
    vedo().handleVpnConsentAppStateChange(state);
    if (state === 'background' || state === 'inactive') {
      inputs.get().warmResume.cancel();
      connectionManager.pause();
    } else if (state === 'active') {
      void returnToForeground();
    }
    events.announce('appState', { state, wasActive });
  }

  return {
    handleFocus(): void {
      held.isFocused = true;
      void sync({ retryOnDisconnected: true });
      events.announce('focus');
    },

    handleBlur(): void {
      held.isFocused = false;
      events.announce('blur');
    },

    start: (): Stop =>
      stopAll(
        onAppStateChange(handleAppStateChange),
        // Nothing is left to make sure of.
        events.on('closed', ({ isTerminal }) => isTerminal && inputs.get().warmResume.cancel()),
      ),
  };
}
