export {
  dismissAppPrompt,
  hasPromptScreen,
  setGlobalPromptDismisser,
  setGlobalPromptManager,
  showAppPrompt,
} from './ask';
export { showBrandedActionPrompt, showBrandedAlert, showBrandedConfirm } from './branded';
export { PromptQueue } from './queue';
export {
  DISMISS_ACTION_KEY,
  promptMatchesSource,
  resolveDismissedPrompt,
  type AppPromptAction,
  type AppPromptRequest,
  type AppPromptResult,
  type PendingPrompt,
} from './request';
