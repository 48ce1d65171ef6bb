import * as LocalAuthentication from 'expo-local-authentication';
import type { BiometricKind, BiometricLevel, Biometrics } from './biometrics-types';

export type * from './biometrics-types';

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

export const biometrics: Biometrics = {
  enrolledLevel: async () => LEVELS[await LocalAuthentication.getEnrolledLevelAsync()] ?? 'none',
  kinds: async () => {
    const types = await LocalAuthentication.supportedAuthenticationTypesAsync();
    return types.flatMap((type) => KINDS[type] ?? []);
  },
  authenticate: async ({ acceptsWeak, ...prompt }) => {
    const result = await LocalAuthentication.authenticateAsync({
      ...prompt,
      disableDeviceFallback: false,
      biometricsSecurityLevel: acceptsWeak ? 'weak' : 'strong',
    });
    return result.success ? { success: true } : { success: false, error: result.error };
  },
};
