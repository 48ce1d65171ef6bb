import { resolveDismissedPrompt, type AppPromptRequest, type AppPromptResult, type PendingPrompt } from './request';

type PromptManager = (prompt: PendingPrompt) => void;
type PromptDismisser = (source?: string) => void;

const RETRY_MS = 100;

let manager: PromptManager | null = null;
let dismisser: PromptDismisser | null = null;
const unseen: PendingPrompt[] = [];

/** Filled while the screen tree shows prompts. */
export function setGlobalPromptManager(next: PromptManager | null): void {
  manager = next;
  if (next) unseen.splice(0).forEach(next);
}

export function setGlobalPromptDismisser(next: PromptDismisser | null): void {
  dismisser = next;
}

/**
 * Asks the member. Never rejects: without a screen to ask on, the answer is "dismiss". A prompt that must be seen waits
 * for the next screen instead, as long as the app runs.
 */
export function showAppPrompt(request: AppPromptRequest): Promise<AppPromptResult> {
  return new Promise((answer) => {
    const prompt: PendingPrompt = {
      request,
      settle(result) {
        if (request.mustBeSeen && !manager) unseen.push(prompt);
        else answer(result);
      },
    };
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
