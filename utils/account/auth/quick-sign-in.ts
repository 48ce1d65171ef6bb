export type ChangePasswordResult = { kind: 'not_supported' };

/** Signing in by fingerprint or face, and the change of a password, for accounts outside the member service. */
export interface QuickSignIn {
  biometricAvailable: boolean;
  biometricEnabled: boolean;
  /** After a sign-in: what to offer quick sign-in with. */
  pendingBiometricEnablePromptRefreshToken: string | null;
  signInBiometric(): Promise<void>;
  changePassword(currentPassword: string, newPassword: string): Promise<ChangePasswordResult>;
  /** Resolves to whether quick sign-in has come to the wanted state. */
  toggleBiometric(enable: boolean): Promise<boolean>;
  clearPendingBiometricEnablePrompt(): void;
  syncBiometricEnabledSnapshot(): Promise<void>;
}

async function refuse(message: string): Promise<never> {
  throw new Error(message);
}

/** No build has it yet, so each operation answers as one that is switched off. */
export const quickSignIn: QuickSignIn = {
  biometricAvailable: false,
  biometricEnabled: false,
  pendingBiometricEnablePromptRefreshToken: null,
  signInBiometric: () => refuse('快速登入已失效，請重新登入'),
  changePassword: async () => ({ kind: 'not_supported' }),
  toggleBiometric: async (enable) => !enable || refuse('請先重新登入後再啟用快速登入'),
  clearPendingBiometricEnablePrompt: () => undefined,
  syncBiometricEnabledSnapshot: async () => undefined,
};
