import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import type { SyncConnectionState } from './sync';

type SyncOutcome = 'pending' | 'connected' | 'disconnected' | 'timeout';

const INITIAL_SYNC_HARD_TIMEOUT_MS = 4_500;

/** Asks the engine whether a tunnel is up already. The connect button waits for the answer, but not for ever. */
export function createFirstSync({ store, held, clock, events, actions }: DashboardContext, sync: SyncConnectionState) {
  const late = createTimerSlot(clock);
  let outcome: SyncOutcome = 'pending';

  function finish(next: SyncOutcome, cause: string): void {
    outcome = next;
    store.set({ isInitialSyncing: false });
    actions.view.emitUiStateSnapshot('sync_resolved', cause);
  }

  /** The next screen asks anew. */
  function forget(): void {
    late.clear();
    outcome = 'pending';
  }

  async function look(): Promise<void> {
    outcome = 'pending';
    late.set(INITIAL_SYNC_HARD_TIMEOUT_MS, () => finish('timeout', 'hard_timeout_4500ms'));
    const isUp = await sync({ retryOnDisconnected: true });
    late.clear();
    finish(isUp ? 'connected' : 'disconnected', 'sync_finally');
    if (!held.hasScreen) forget();
  }

  return {
    lastSyncOutcome: () => outcome,
    start: (): Stop => stopAll(events.on('shown', () => void look()), events.on('hidden', forget), late.clear),
  };
}
