export type PromptIcon =
  | 'check-circle'
  | 'download'
  | 'error-outline'
  | 'fingerprint'
  | 'help-outline'
  | 'info-outline'
  | 'logout'
  | 'shield'
  | 'system-update'
  | 'warning';

export type AppPromptVariant = 'primary' | 'secondary' | 'danger';

export interface AppPromptAction {
  /** Comes back as the answer. */
  key: string;
  label: string;
  /** "secondary" when absent. */
  variant?: AppPromptVariant;
}

export interface AppPromptRequest {
  title: string;
  message: string;
  /** "help-outline" when absent. */
  iconName?: PromptIcon;
  actions: readonly AppPromptAction[];
  checkbox?: { label: string; initialValue?: boolean };
  stackActions?: boolean;
  /** The requester's tag, by which it can withdraw its prompts. */
  source?: string;
}

export interface AppPromptResult {
  /** The pressed action's key, or `DISMISS_ACTION_KEY`. */
  actionKey: string;
  checkboxChecked: boolean;
}

/** A request that waits for its answer. */
export interface PendingPrompt {
  request: AppPromptRequest;
  settle(result: AppPromptResult): void;
}

/** The answer of a prompt that was closed without an action, withdrawn, or never shown. */
export const DISMISS_ACTION_KEY = 'dismiss';

export function promptMatchesSource(prompt: PendingPrompt, source?: string): boolean {
  return source === undefined || prompt.request.source === source;
}

export function resolveDismissedPrompt(prompt: PendingPrompt): void {
  prompt.settle({ actionKey: DISMISS_ACTION_KEY, checkboxChecked: false });
}
