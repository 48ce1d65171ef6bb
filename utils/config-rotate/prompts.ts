/*
 * Puts the two questions of a rotation to the user and reduces each answer to yes or no. Only the
 * key of the primary button means yes, so a prompt closed in some other way changes nothing.
 */
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { showAppPrompt, type AppPromptAction } from '@/utils/notices/prompt';
import type { RotateFailure } from './failure';

const CANCEL: AppPromptAction = { key: 'cancel', label: '取消', variant: 'secondary' };
const PASSING_KINDS: readonly RotateFailure['kind'][] = ['network_error', 'timeout', 'server_error'];

export async function confirmsRotation(): Promise<boolean> {
  try {
    const { actionKey } = await showAppPrompt({
      title: '重新生成連線配置',
      message: '這會結束當前 VPN 連線並重新建立。\n\n要繼續嗎？',
      iconName: 'shield',
      actions: [{ key: 'continue', label: '繼續', variant: 'primary' }, CANCEL],
      source: 'settings.configRotate.confirm',
    });
    return actionKey === 'continue';
  } catch (error) {
    logApp('warn', 'vpn_config_rotate confirm prompt threw', { error: errorMessage(error) });
    // A prompt that fails counts as a no, so the caller can go back to idle.
    return false;
  }
}

/** Tells of the failure, and offers another try where it may pass. */
export async function wantsRetry({ kind, message }: RotateFailure): Promise<boolean> {
  // Where a retry is not offered, the single button keeps the key "cancel", and the answer is
  // false.
  const { actionKey } = await showAppPrompt({
    title: '更新配置失敗',
    message,
    iconName: 'error-outline',
    actions: PASSING_KINDS.includes(kind)
      ? [{ key: 'retry', label: '重試', variant: 'primary' }, CANCEL]
      : [{ ...CANCEL, label: '我知道了' }],
    source: 'settings.configRotate.error',
  });
  return actionKey === 'retry';
}
