/*
 * Turns a pending sign-in token into one prompt, in stages: a short delay, a wait for running
 * interactions, then the prompt itself. Focus, a return to the app or a new token starts the
 * stages; blur or leaving the app ends them. Three variables record the stage reached, so that one
 * offer at most is under way. The token stays pending until a prompt was tried.
 */
import { afterInteractions } from '@/platform/interactions';
import { promptEnableBiometric, QUICK_LOGIN_ENABLE_PROMPT_SOURCE } from '@/utils/account/quick-login';
import { errorMessage } from '@/utils/common/check';
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { dismissAppPrompt } from '@/utils/notices/prompt';
import type { DashboardContext } from '../../context';
import type { DashboardInputs } from '../../inputs';

const PROMPT_DELAY_MS = 120;

const offeredToken = ({ isAnonymous, pendingBiometricEnablePromptRefreshToken }: DashboardInputs) =>
  isAnonymous ? null : pendingBiometricEnablePromptRefreshToken;

/** After a sign-in with a password: offers quick sign-in, once the dashboard stands still before the user. */
export function offerQuickLogin({ held, clock, inputs, events }: DashboardContext): Stop {
  const quickLoginPromptTimer = createTimerSlot(clock);
  let cancelQuickLoginPromptTask: Stop | null = null;
  let quickLoginPromptShowing = false;

  // Read afresh at each stage, since focus, app state and token can change in between.
  const dueToken = () => (held.isFocused && held.appStateNow === 'active' ? offeredToken(inputs.get()) : null);

  async function offer(): Promise<void> {
    // The task has run; a leftover handle here would make the scheduler believe that one is still
    // waiting.
    cancelQuickLoginPromptTask = null;
    // Becoming anonymous cancels nothing that is scheduled, so this second look is what stops the
    // offer then.
    const token = dueToken();
    if (!token) return;
    quickLoginPromptShowing = true;
    try {
      await promptEnableBiometric(token);
      await inputs.get().syncBiometricEnabledSnapshot();
    } catch (error) {
      logApp('warn', '[Dashboard] quick sign-in offer failed', { error: errorMessage(error) });
    } finally {
      quickLoginPromptShowing = false;
      // Runs after an answer, a dismissal or a failure alike, so a later focus does not offer the
      // same token again.
      inputs.get().clearPendingBiometricEnablePrompt();
    }
  }

  function scheduleQuickLoginEnablePrompt(): void {
    // Each condition after the first stands for one stage: delay running, task waiting, prompt
    // open.
    if (!dueToken() || quickLoginPromptTimer.isSet() || cancelQuickLoginPromptTask || quickLoginPromptShowing) return;
    quickLoginPromptTimer.set(PROMPT_DELAY_MS, () => {
      cancelQuickLoginPromptTask = afterInteractions(() => void offer());
    });
  }

  function cancelQuickLoginEnablePrompt(): void {
    // Dismissing an open prompt lets `offer` finish and clear the token. A cancel before that
    // point leaves the token for the next focus.
    if (quickLoginPromptShowing) dismissAppPrompt(QUICK_LOGIN_ENABLE_PROMPT_SOURCE);
    quickLoginPromptTimer.clear();
    cancelQuickLoginPromptTask?.();
    cancelQuickLoginPromptTask = null;
  }

  return stopAll(
    events.on('focus', scheduleQuickLoginEnablePrompt),
    events.on('blur', cancelQuickLoginEnablePrompt),
    events.on('appState', ({ state }) =>
      state === 'active' ? scheduleQuickLoginEnablePrompt() : cancelQuickLoginEnablePrompt(),
    ),
    // The sign-in may hand over its token when the dashboard is there already.
    inputs.watch(offeredToken, scheduleQuickLoginEnablePrompt),
    cancelQuickLoginEnablePrompt,
  );
}
