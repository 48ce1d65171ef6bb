import type { Stop } from '@/utils/common/timers';
import type { SyncOutcome } from '../actions';
import type { DashboardContext } from '../context';
import type { SyncConnectionState } from './sync';

const INITIAL_SYNC_HARD_TIMEOUT_MS = 4_500;

/** Asks the engine whether a tunnel is up already. The connect button waits for the answer, but not for ever. */
export function createFirstSync({ store, held, clock, actions }: DashboardContext, sync: SyncConnectionState) {
  let outcome: SyncOutcome = 'pending';

  function finish(next: SyncOutcome, cause: string): void {
    outcome = next;
    store.set({ isInitialSyncing: false });
    if (held.isMounted) actions.view.emitUiStateSnapshot('sync_resolved', cause);
  }

  return {
    lastSyncOutcome: () => outcome,

    start(): Stop {
      const late = clock.setTimer(() => finish('timeout', 'hard_timeout_4500ms'), INITIAL_SYNC_HARD_TIMEOUT_MS);
      void sync({ retryOnDisconnected: true }).then((isUp) => {
        clock.clearTimer(late);
        finish(isUp ? 'connected' : 'disconnected', 'sync_finally');
      });
      return () => clock.clearTimer(late);
    },
  };
}
