import { currentAppState, onAppStateChange } from '@/platform/app-state';
import type { Stop } from '@/utils/common/timers';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { scheduleReconnect } from '../attempt/schedule';
import { isNativeServiceRunning } from '../native-service';
import type { Supervision } from '../supervision';
import { handleTrigger } from '../triggers';

const CHECKS_APART_MS = 3_000;

/** The episode's timers may have stood still in the background, or its next attempt have been withdrawn. */
function takeOverEpisode(supervision: Supervision): void {
  // It has run out of time with nobody there, so a new one may follow the check.
  if (supervision.watchdog.isOverdue()) return void handleTrigger(supervision, 'app_foreground', ['reconnecting']);
  if (!supervision.episode.hasAttempt) scheduleReconnect(supervision, 'app_foreground');
  supervision.watchdog.arm();
}

async function onBackground(supervision: Supervision): Promise<void> {
  const maySuspend = () => supervision.state === 'connected' || supervision.state === 'detecting';
  mobileResumeCoordinator.cancelPending('reconnect_manager_background');
  if (!maySuspend()) return;
  supervision.rotation.clear();
  if ((await isNativeServiceRunning()) || currentAppState() === 'active' || !maySuspend()) return;
  supervision.episode.suspend();
}

export function subscribeAppState(supervision: Supervision): Stop {
  let lastCheckAt = -Infinity;

  /** Counted when it begins, as the next move to the background may still take it back. */
  async function check(): Promise<void> {
    const sinceMs = Date.now() - lastCheckAt;
    // Only a check leads out of "suspended", however recent the last one is.
    if (sinceMs >= 0 && sinceMs < CHECKS_APART_MS && supervision.state !== 'suspended') return;
    lastCheckAt = Date.now();
    await handleTrigger(supervision, 'app_foreground', ['connected', 'suspended', 'failed']);
  }

  function onForeground(): void {
    const { state } = supervision;
    if (state === 'reconnecting') return takeOverEpisode(supervision);
    if (state !== 'connected' && state !== 'suspended' && state !== 'failed') return;
    void mobileResumeCoordinator.schedule('immediate', 'reconnect-tunnel-check', check);
    supervision.scheduleRotation();
  }

  return onAppStateChange((state) => {
    if (state === 'active') onForeground();
    if (state === 'background' || state === 'inactive') void onBackground(supervision);
  });
}
