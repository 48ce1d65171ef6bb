import { BRAND_FEATURES } from '@/utils/brand';

export type ChangePasswordResult = { kind: 'not_supported' };

/** What the app offers to accounts outside the member service. */
export interface PasswordLane {
  biometricAvailable: boolean;
  biometricEnabled: boolean;
  /** After a sign-in: what to offer quick sign-in with. */
  pendingBiometricEnablePromptRefreshToken: string | null;
  signIn(username: string, password: string): Promise<void>;
  signInBiometric(): Promise<void>;
  signInAnonymous(): Promise<void>;
  /** Turns an anonymous account into a named one. */
  upgrade(username: string, password: string): Promise<void>;
  changePassword(currentPassword: string, newPassword: string): Promise<ChangePasswordResult>;
  /** Resolves to whether quick sign-in has come to the wanted state. */
  toggleBiometric(enable: boolean): Promise<boolean>;
  clearPendingBiometricEnablePrompt(): void;
  syncBiometricEnabledSnapshot(): Promise<void>;
}

async function refuse(message: string): Promise<never> {
  throw new Error(message);
}

function refuseSignIn(): Promise<never> {
  return refuse(BRAND_FEATURES.memberAuthEnabled ? '此帐号已改用注册登入，请使用登入或注册' : '此品牌不支援匿名試用');
}

/** No build has such accounts yet, so each operation answers as one that is switched off. */
export const passwordLane: PasswordLane = {
  biometricAvailable: false,
  biometricEnabled: false,
  pendingBiometricEnablePromptRefreshToken: null,
  signIn: refuseSignIn,
  signInBiometric: () => refuse('快速登入已失效，請重新登入'),
  signInAnonymous: refuseSignIn,
  upgrade: () => refuse('此品牌不支援自助建立帳號，請聯繫管理員'),
  changePassword: async () => ({ kind: 'not_supported' }),
  toggleBiometric: async (enable) => !enable || refuse('請先重新登入後再啟用快速登入'),
  clearPendingBiometricEnablePrompt: () => undefined,
  syncBiometricEnabledSnapshot: async () => undefined,
};
