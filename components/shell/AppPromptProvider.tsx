/*
 * Draws one confirmation modal from a prompt queue and opens that queue to callers in two ways:
 * through context for components, and through global registrations for code outside React. The
 * queue owns the order, the visibility and the tick. Its view drives each render, and presses go
 * back to it as answers.
 */
import { createContext, use, useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';

import { BrandedConfirmModal } from '@/components/ui/BrandedConfirmModal';
import {
  DISMISS_ACTION_KEY,
  PromptQueue,
  setGlobalPromptDismisser,
  setGlobalPromptManager,
  type AppPromptRequest,
  type AppPromptResult,
} from '@/utils/notices/prompt';

interface AppPromptContextValue {
  showPrompt(request: AppPromptRequest): Promise<AppPromptResult>;
}

export const AppPromptContext = createContext<AppPromptContextValue | null>(null);

export function useAppPrompt(): AppPromptContextValue {
  const value = use(AppPromptContext);
  if (!value) throw new Error('useAppPrompt must be used within AppPromptProvider');
  return value;
}

/**
 * Fills the modal while there is no prompt, so it stays mounted and the destructuring below needs
 * no separate branch.
 */
const nothing: AppPromptRequest = { title: '', message: '', actions: [] };

/** Shows the prompts that any code asks for, one at a time, above its children. */
export function AppPromptProvider({ children }: { children: ReactNode }) {
  // The lazy initial state creates one queue per mounted provider and keeps it across renders. The
  // context value stays the same object too, so a change of prompt does not re-render its
  // consumers. The queue's functions are handed over bare and must work without a receiver.
  const [queue] = useState(() => new PromptQueue());
  const [context] = useState(() => ({ showPrompt: queue.ask }));
  const { prompt, open, ticked } = useSyncExternalStore(queue.subscribe, queue.getView);

  useEffect(() => {
    const stop = queue.start();
    setGlobalPromptManager(queue.take);
    setGlobalPromptDismisser(queue.withdraw);
    return () => {
      // The globals are cleared before the queue stops, so no new request can reach it through
      // them afterwards.
      setGlobalPromptManager(null);
      setGlobalPromptDismisser(null);
      stop();
    };
  }, [queue]);

  const { title, message, iconName, actions, checkbox, stackActions } = prompt?.request ?? nothing;
  const answer = (actionKey: string) => {
    // Names the prompt that was drawn when the button was rendered, and ignores a press when there
    // is none.
    if (prompt) queue.answer(prompt, actionKey);
  };

  return (
    <AppPromptContext value={context}>
      {children}
      <BrandedConfirmModal
        actions={actions.map(({ key, label, variant }) => ({
          key,
          label,
          variant,
          testID: `appPrompt.action.${key}`,
          onPress: () => answer(key),
        }))}
        checkbox={
          checkbox && {
            label: checkbox.label,
            checked: ticked,
            onToggle: () => queue.toggleCheckbox(),
            testID: 'appPrompt.checkbox',
          }
        }
        dismissOnBackdrop
        iconName={iconName}
        message={message}
        onDismiss={() => answer(DISMISS_ACTION_KEY)}
        stackActions={stackActions}
        title={title}
        visible={open}
      />
    </AppPromptContext>
  );
}
