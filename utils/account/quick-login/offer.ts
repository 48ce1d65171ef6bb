/*
 * Asks the user after a sign-in whether the next one may be quick, and runs the enable on a yes.
 * The phone's lock and the stored flag are checked first; they decide between silence, a renewal
 * without a question, and the offer. An accepted offer enters a loop that asks again before each
 * retry. An attempt returns only true or false, and its reason is picked up separately right after
 * it, so those two calls belong together.
 */
import { showAppPrompt, type AppPromptAction } from '@/utils/notices/prompt';
import { showToast } from '@/utils/notices/toast';
import { consumeLastQuickLoginEnableFailure, verifyAndEnableBiometric } from './enable';
import { getBiometricEnabledState, isBiometricDeclined, isBiometricRebindRequired, writeItem } from './items';
import { getBiometricTypeName, isBiometricAvailable } from './lock';

export const QUICK_LOGIN_ENABLE_PROMPT_SOURCE = 'quick-login-enable';
const QUICK_LOGIN_ENABLE_RETRY_SOURCE = 'quick-login-enable-retry';
const QUICK_LOGIN_ENABLE_MAX_RETRIES = 2;

const QUICK_LOGIN_PROMPT_ACTIONS: readonly AppPromptAction[] = [
  { key: 'enable', label: '啟用', variant: 'primary' },
  { key: 'decline', label: '拒絕', variant: 'secondary' },
];

export const QUICK_LOGIN_ENABLE_RETRY_ACTIONS: readonly AppPromptAction[] = [
  { key: 'retry', label: '重試', variant: 'primary' },
  { key: 'cancel', label: '取消', variant: 'secondary' },
];

async function wantsRetry(failure: 'auth_failed' | 'storage_failed', lockName: string): Promise<boolean> {
  const { actionKey } = await showAppPrompt({
    title: '快速登入啟用失敗',
    message:
      failure === 'storage_failed'
        ? `儲存${lockName}快速登入憑證失敗，可能是裝置 Keychain/Keystore 暫時鎖定。要重試嗎？`
        : `${lockName}驗證未通過，要重試嗎？`,
    iconName: 'fingerprint',
    actions: QUICK_LOGIN_ENABLE_RETRY_ACTIONS,
    source: QUICK_LOGIN_ENABLE_RETRY_SOURCE,
    stackActions: true,
  });
  return actionKey === 'retry';
}

async function runQuickLoginEnableWithRetry(refreshToken: string, lockName: string): Promise<boolean> {
  // The first attempt is no retry, so a limit of 2 allows three attempts: failures at retries 0
  // and 1 lead to a question, the one at 2 to the toast.
  for (let retries = 0; ; retries += 1) {
    if (await verifyAndEnableBiometric(refreshToken)) return true;
    const failure = consumeLastQuickLoginEnableFailure();
    // Other reasons, such as a cancelled unlock, end the loop without a question.
    if (failure !== 'auth_failed' && failure !== 'storage_failed') return false;
    if (retries === QUICK_LOGIN_ENABLE_MAX_RETRIES) {
      showToast(`${lockName}驗證失敗次數過多，請稍後再試`);
      return false;
    }
    if (!(await wantsRetry(failure, lockName))) return false;
  }
}

async function offer(refreshToken: string, lockName: string): Promise<void> {
  const { actionKey, checkboxChecked } = await showAppPrompt({
    title: '啟用下次快速登入',
    message: `這次登入已完成。現在完成一次${lockName}驗證後，下次可直接用${lockName}快速登入。`,
    iconName: 'fingerprint',
    checkbox: { label: '不再提示' },
    actions: QUICK_LOGIN_PROMPT_ACTIONS,
    source: QUICK_LOGIN_ENABLE_PROMPT_SOURCE,
    stackActions: true,
  });
  // The tick counts only together with a refusal: dismissing the prompt with the box ticked stores
  // nothing, and the offer comes again.
  if (actionKey === 'decline' && checkboxChecked) await writeItem('declined', 'true');
  if (actionKey !== 'enable') return;
  if (!(await runQuickLoginEnableWithRetry(refreshToken, lockName))) showToast(`${lockName}驗證未通過，快速登入未啟用`);
}

/** Offers quick sign-in after a sign-in by password, unless it is on or the user wants to hear no more of it. */
export async function promptEnableBiometric(refreshToken: string): Promise<void> {
  if (!(await isBiometricAvailable())) return;
  const isEnabled = await getBiometricEnabledState();
  // Null is a flag that could not be read, so quick sign-in may well be on already and nothing is
  // offered.
  if (isEnabled === null || (isEnabled && !(await isBiometricRebindRequired()))) return;
  const lockName = await getBiometricTypeName();
  if (isEnabled) {
    // A rebind gets a single attempt, and an earlier refusal of the offer is not looked at.
    if (!(await verifyAndEnableBiometric(refreshToken))) showToast(`${lockName}驗證未通過，快速登入更新失敗`);
    return;
  }
  if (!(await isBiometricDeclined())) await offer(refreshToken, lockName);
}
