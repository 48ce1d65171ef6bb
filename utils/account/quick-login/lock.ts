/*
 * Wraps the platform's biometrics for quick sign-in: whether the phone has a lock, what to call
 * it, and the unlock itself. Both prompts share one base and differ only in their message.
 * Failures of the platform become plain answers here, except in getBiometricTypeName, which passes
 * a rejection on to its caller.
 */
import { biometrics, type BiometricPrompt } from '@/platform/biometrics';

const PROMPT = { cancelLabel: '取消', fallbackLabel: '使用裝置密碼', requireConfirmation: true, acceptsWeak: true };
const CANCELLATIONS = ['user_cancel', 'system_cancel', 'app_cancel', 'user_fallback'];

export const ENABLE_AUTH_PROMPT: BiometricPrompt = { ...PROMPT, promptMessage: '驗證身份以啟用快速登入' };
export const SIGN_IN_AUTH_PROMPT: BiometricPrompt = { ...PROMPT, promptMessage: '驗證身份以快速登入' };

/** A PIN, pattern or password is enough. */
export function isBiometricAvailable(): Promise<boolean> {
  return biometrics.enrolledLevel().then(
    (level) => level !== 'none',
    () => false,
  );
}

export async function getBiometricTypeEnum(): Promise<'none' | 'faceid' | 'fingerprint' | 'iris' | 'unknown'> {
  const kinds = await biometrics.kinds().catch(() => null);
  // A failed query is 'unknown'; 'none' means that the phone did answer, with none of the three
  // kinds.
  if (!kinds) return 'unknown';
  if (kinds.includes('face')) return 'faceid';
  if (kinds.includes('fingerprint')) return 'fingerprint';
  return kinds.includes('iris') ? 'iris' : 'none';
}

/** What texts for the user call the phone's lock. */
export async function getBiometricTypeName(): Promise<string> {
  const kinds = await biometrics.kinds();
  if (kinds.includes('face')) return '臉部或裝置驗證';
  return kinds.includes('fingerprint') ? '指紋或裝置驗證' : '裝置驗證';
}

/** Has the user unlock the phone. Never rejects. */
export async function authenticate(prompt: BiometricPrompt): Promise<'passed' | 'cancelled' | 'auth_failed'> {
  const result = await biometrics.authenticate(prompt).catch(() => null);
  if (result?.success) return 'passed';
  // A rejection leaves no result, so the error reads as '' and gives auth_failed, as 'lockout'
  // does.
  return CANCELLATIONS.includes(result?.error ?? '') ? 'cancelled' : 'auth_failed';
}
