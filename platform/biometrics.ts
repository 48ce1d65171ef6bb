import * as LocalAuthentication from 'expo-local-authentication';

export type BiometricLevel = 'none' | 'device-credential' | 'weak' | 'strong';
export type BiometricKind = 'fingerprint' | 'face' | 'iris';

export interface BiometricResult {
  success: boolean;
  /** The platform's reason when it failed, such as "user_cancel". */
  error?: string;
}

const KINDS: Partial<Record<number, BiometricKind>> = {
  [LocalAuthentication.AuthenticationType.FINGERPRINT]: 'fingerprint',
  [LocalAuthentication.AuthenticationType.FACIAL_RECOGNITION]: 'face',
  [LocalAuthentication.AuthenticationType.IRIS]: 'iris',
};

const LEVELS: Record<LocalAuthentication.SecurityLevel, BiometricLevel> = {
  [LocalAuthentication.SecurityLevel.NONE]: 'none',
  [LocalAuthentication.SecurityLevel.SECRET]: 'device-credential',
  [LocalAuthentication.SecurityLevel.BIOMETRIC_WEAK]: 'weak',
  [LocalAuthentication.SecurityLevel.BIOMETRIC_STRONG]: 'strong',
};

export const biometrics = {
  hasHardware: () => LocalAuthentication.hasHardwareAsync(),
  isEnrolled: () => LocalAuthentication.isEnrolledAsync(),
  enrolledLevel: async (): Promise<BiometricLevel> => {
    return LEVELS[await LocalAuthentication.getEnrolledLevelAsync()] ?? 'none';
  },
  kinds: async (): Promise<readonly BiometricKind[]> => {
    const types = await LocalAuthentication.supportedAuthenticationTypesAsync();
    return types.flatMap((type) => KINDS[type] ?? []);
  },
  authenticate: async (promptMessage: string, cancelLabel: string): Promise<BiometricResult> => {
    const result = await LocalAuthentication.authenticateAsync({ promptMessage, cancelLabel });
    return result.success ? { success: true } : { success: false, error: result.error };
  },
};
