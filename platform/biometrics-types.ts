export type BiometricLevel = 'none' | 'device-credential' | 'weak' | 'strong';
export type BiometricKind = 'fingerprint' | 'face' | 'iris';

export interface BiometricPrompt {
  promptMessage: string;
  cancelLabel: string;
  /** Names the way to the device's own PIN, pattern or password, which is always offered. */
  fallbackLabel: string;
  /** A face that was recognised counts only once the user has confirmed. */
  requireConfirmation: boolean;
  acceptsWeak: boolean;
}

interface BiometricResult {
  success: boolean;
  /** The platform's reason when it failed: "user_cancel", "system_cancel", "app_cancel", "user_fallback", "lockout"… */
  error?: string;
}

export interface Biometrics {
  enrolledLevel(): Promise<BiometricLevel>;
  /** The kinds that the device has, enrolled or not. */
  kinds(): Promise<readonly BiometricKind[]>;
  authenticate(prompt: BiometricPrompt): Promise<BiometricResult>;
}
