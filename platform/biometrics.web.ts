import type { biometrics as nativeBiometrics } from './biometrics';

export type { BiometricKind, BiometricLevel, BiometricResult } from './biometrics';

export const biometrics: typeof nativeBiometrics = {
  hasHardware: async () => false,
  isEnrolled: async () => false,
  enrolledLevel: async () => 'none',
  kinds: async () => [],
  authenticate: async () => ({ success: false, error: 'not_available' }),
};
