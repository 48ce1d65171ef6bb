/*
 * Watches the leak state while the tunnel is connected and keeps `android16Advisory` in the store
 * in step with it. One check runs at connect and then one every 30 seconds. Markers are spaced
 * wider than the checks.
 */
import { every, stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { during } from '@/utils/screen';
import { getAndroid16LeakPersistenceState } from '@/utils/telemetry/android-update';
import type { DashboardContext } from '../../context';
import { whileConnected } from '../../state';

const ANDROID16_ADVISORY_PERSIST_MS = 30_000;
const ANDROID16_ADVISORY_MARKER_MIN_GAP_MS = 60_000;

/** Warns for as long as the phone's traffic seems to leave beside the tunnel. */
export function followAndroid16Advisory({ store, clock }: DashboardContext): Stop {
  // Outlives a single connection, so a reconnect within the minute fires no second marker.
  let android16AdvisoryMarkerAt = 0;

  function evaluate(): void {
    const { persistedMs, firstLeakObservedAt } = getAndroid16LeakPersistenceState();
    const android16Advisory = persistedMs >= ANDROID16_ADVISORY_PERSIST_MS;
    store.set({ android16Advisory });
    // With a lasting leak found at 30, 60 and 90 seconds, markers go out at 30 and 90.
    if (!android16Advisory || clock.now() - android16AdvisoryMarkerAt < ANDROID16_ADVISORY_MARKER_MIN_GAP_MS) return;
    android16AdvisoryMarkerAt = clock.now();
    fireMarker('android16-limitation-advisory-shown', { persistedMs, firstLeakObservedAt });
  }

  return during(store, whileConnected, () => {
    evaluate();
    const stopPolling = every(ANDROID16_ADVISORY_PERSIST_MS, evaluate, clock);
    return stopAll(stopPolling, () => store.set({ android16Advisory: false }));
  });
}
