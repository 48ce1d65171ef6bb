import { currentAppState, onAppStateChange } from '@/platform/app-state';
import type { Stop } from '@/utils/common/timers';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { scheduleReconnect } from '../attempt/schedule';
import { RECONNECTING_WATCHDOG_MS } from '../limits';
import { isNativeServiceRunning } from '../native-service';
import type { Supervision } from '../supervision';
import { claimCheck, handleTrigger } from '../triggers';

/** The episode's timers stood still in the background, and its next attempt may have been withdrawn. */
function takeOverEpisode(supervision: Supervision): void {
  if (supervision.reconnectingForMs >= RECONNECTING_WATCHDOG_MS) {
    return supervision.triggerReconnectingWatchdogEscape('resume_orphan');
  }
  if (!supervision.hasScheduledAttempt) scheduleReconnect(supervision, 'app_foreground');
  supervision.armReconnectingWatchdog();
}

function onForeground(supervision: Supervision): void {
  const { state } = supervision;
  if (state === 'reconnecting') return takeOverEpisode(supervision);
  if (state !== 'connected' && state !== 'suspended') return;
  // Only a check leads out of "suspended", however recent the last one is.
  if (claimCheck(supervision, 'app_foreground') || state === 'suspended') {
    const check = () => handleTrigger(supervision, 'app_foreground', ['connected', 'suspended']);
    void mobileResumeCoordinator.schedule('immediate', 'reconnect-tunnel-check', check);
  }
  supervision.scheduleRotation();
}

async function onBackground(supervision: Supervision): Promise<void> {
  const maySuspend = () => supervision.state === 'connected' || supervision.state === 'detecting';
  mobileResumeCoordinator.cancelPending('reconnect_manager_background');
  if (!maySuspend()) return;
  supervision.rotation.clear();
  if ((await isNativeServiceRunning()) || currentAppState() === 'active' || !maySuspend()) return;
  supervision.nextGeneration();
  supervision.setState('suspended');
}

export function subscribeAppState(supervision: Supervision): Stop {
  return onAppStateChange((state) => {
    if (state === 'active') onForeground(supervision);
    if (state === 'background' || state === 'inactive') void onBackground(supervision);
  });
}
