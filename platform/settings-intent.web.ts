/*
 * Both functions refuse; being async, they reject their promise and do not throw at the call.
 */
import type { SettingsIntent } from './settings-intent';

export type { SettingsIntent } from './settings-intent';

export async function openSettings(intent: SettingsIntent): Promise<void> {
  throw new Error(`a browser cannot open ${intent}`);
}

export async function openAppSettings(): Promise<void> {
  throw new Error('a browser has no system settings');
}
