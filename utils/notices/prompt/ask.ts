import { resolveDismissedPrompt, type AppPromptRequest, type AppPromptResult, type PendingPrompt } from './request';

type PromptManager = (prompt: PendingPrompt) => void;
type PromptDismisser = (source?: string) => void;

const RETRY_MS = 100;

let manager: PromptManager | null = null;
let dismisser: PromptDismisser | null = null;

/** Filled while the screen tree shows prompts. */
export function setGlobalPromptManager(next: PromptManager | null): void {
  manager = next;
}

/** Whether the member has a screen to be asked on. */
export const hasPromptScreen = (): boolean => manager !== null;

export function setGlobalPromptDismisser(next: PromptDismisser | null): void {
  dismisser = next;
}

/** Asks the member. Never rejects: without a screen to ask on, the answer is "dismiss". */
export function showAppPrompt(request: AppPromptRequest): Promise<AppPromptResult> {
  return new Promise((settle) => {
    const prompt = { request, settle };
    if (manager) {
      manager(prompt);
      return;
    }
    setTimeout(() => (manager ?? resolveDismissedPrompt)(prompt), RETRY_MS);
  });
}

/** Withdraws the prompts of one source, or all of them; each answers "dismiss". */
export function dismissAppPrompt(source?: string): void {
  dismisser?.(source);
}
