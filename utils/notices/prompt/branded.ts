/*
 * Offers three ready-made dialogs on top of `showAppPrompt`: a notice, a yes-or-no question and a
 * free choice. Each fills in its defaults, waits for the member's answer and reduces it to what
 * its caller needs. With no screen to ask on, even after the short retry, the answer is "dismiss".
 */
import { showAppPrompt } from './ask';
import type { AppPromptAction, AppPromptVariant, PromptIcon } from './request';

interface AlertOptions {
  title: string;
  message: string;
  confirmLabel?: string;
  confirmVariant?: AppPromptVariant;
  iconName?: PromptIcon;
}

/** One button; resolves when the dialog has closed, by whatever means. */
export async function showBrandedAlert(options: AlertOptions): Promise<void> {
  const { title, message, confirmLabel = '確定', confirmVariant = 'primary', iconName = 'info-outline' } = options;
  const actions = [{ key: 'confirm', label: confirmLabel, variant: confirmVariant }];
  await showAppPrompt({ title, message, iconName, actions });
}

/** Resolves to true only when the member confirmed. */
export async function showBrandedConfirm(options: AlertOptions & { cancelLabel?: string }): Promise<boolean> {
  const { title, message, confirmLabel = '確認', cancelLabel = '取消' } = options;
  const { confirmVariant = 'primary', iconName = 'help-outline' } = options;
  const actions: AppPromptAction[] = [
    { key: 'cancel', label: cancelLabel, variant: 'secondary' },
    { key: 'confirm', label: confirmLabel, variant: confirmVariant },
  ];
  const { actionKey } = await showAppPrompt({ title, message, iconName, actions });
  // Both "cancel" and "dismiss" give false, so a dialog that was closed or never shown is not
  // taken for consent.
  return actionKey === 'confirm';
}

/** Resolves to the key of the chosen action, or to "dismiss". */
export async function showBrandedActionPrompt(options: {
  title: string;
  message: string;
  iconName?: PromptIcon;
  actions: readonly AppPromptAction[];
}): Promise<string> {
  const { title, message, iconName = 'help-outline', actions } = options;
  // An action should not use the key "dismiss", or the caller could not tell it from a closed
  // dialog.
  return (await showAppPrompt({ title, message, iconName, actions })).actionKey;
}
