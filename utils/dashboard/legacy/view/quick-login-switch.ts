/*
 * Carries out a flip of the quick sign-in switch and tells the user of a failure by toast.
 * Switching off is a single attempt, while switching on loops through attempts, asking before each
 * retry.
 */
import { consumeLastQuickLoginEnableFailure, QUICK_LOGIN_ENABLE_RETRY_ACTIONS } from '@/utils/account/quick-login';
import { showAppPrompt } from '@/utils/notices/prompt';
import type { DashboardInputs } from '../../inputs';

/**
 * Counts retries after the first attempt, so at most three attempts and two questions.
 */
const MAX_RETRIES = 2;

const RETRY_QUESTIONS = {
  storage_failed: '儲存生物辨識快速登入憑證失敗，可能是裝置 Keychain/Keystore 暫時鎖定。要重試嗎？',
  auth_failed: '生物辨識驗證未通過，要重試嗎？',
};

type Switching = Pick<DashboardInputs, 'toggleBiometric' | 'showToast'>;

async function wantsRetry(failure: keyof typeof RETRY_QUESTIONS): Promise<boolean> {
  const { actionKey } = await showAppPrompt({
    title: '快速登入啟用失敗',
    message: RETRY_QUESTIONS[failure],
    iconName: 'fingerprint',
    actions: QUICK_LOGIN_ENABLE_RETRY_ACTIONS,
    source: 'settings.quickLogin.retry',
    stackActions: true,
  });
  // Any other answer counts as a refusal.
  return actionKey === 'retry';
}

async function enableWithRetries({ toggleBiometric }: Switching): Promise<boolean> {
  for (let retries = 0; ; retries++) {
    if (await toggleBiometric(true)) return true;
    const failure = consumeLastQuickLoginEnableFailure();
    const mayPass = failure === 'auth_failed' || failure === 'storage_failed';
    // The question comes last in the condition, so nobody is asked after a cancelled attempt or
    // once the retries are used up.
    if (!mayPass || retries === MAX_RETRIES || !(await wantsRetry(failure))) return false;
  }
}

/** What the switch in the settings does. Never rejects. */
export async function handleQuickLoginToggle(enabled: boolean, inputs: Switching): Promise<void> {
  try {
    if (!enabled) await inputs.toggleBiometric(false);
    else if (!(await enableWithRetries(inputs))) inputs.showToast('生物识别验证未通过，快速登录未启用', 'error');
  } catch (error) {
    // `||` also replaces an empty error message with the general text.
    inputs.showToast((error instanceof Error && error.message) || '操作失敗', 'error');
  }
}
