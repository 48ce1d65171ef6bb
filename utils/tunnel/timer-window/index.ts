import { currentAppState, onAppStateChange } from '@/platform/app-state';
import { registerHeadlessTask } from '@/platform/headless-task';
import { timerWindowModule } from '@/platform/native-modules';
import { logApp } from '@/utils/logger';
import { createTimerWindowController } from './controller';

export { decideRenewWake, RENEW_WAKE_DUE_SLACK_MS } from './decide';

/** Name of the native module and of the background task that it starts. */
const TIMER_WINDOW_TASK_KEY = 'TavmoTimerWindow';

const controller = createTimerWindowController({
  native: timerWindowModule,
  isForeground: () => currentAppState() === 'active',
  onBackground: (callback) =>
    onAppStateChange((state) => {
      if (state !== 'active') callback();
    }),
  now: () => Date.now(),
  log: (message, data) => logApp('info', message, data),
  schedule: (job) => void setTimeout(job, 0),
});

export const {
  openTimerWindow,
  withTimerWindow,
  closeAllTimerWindows,
  scheduleRenewWake,
  cancelRenewWake,
  claimRenewWake,
  ownsRenewWake,
  releaseRenewWake,
} = controller;

let registered = false;

/** Call it while the app's entry loads: the phone may start the task before any screen. */
export function registerTimerWindowHeadlessTask(): void {
  if (registered || !timerWindowModule()) return;
  registered = true;
  registerHeadlessTask(TIMER_WINDOW_TASK_KEY, (data) => {
    controller.onHeadlessTaskStart(data);
    // The native side decides when the task ends.
    return new Promise(() => undefined);
  });
}
