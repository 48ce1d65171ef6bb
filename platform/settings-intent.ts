import * as IntentLauncher from 'expo-intent-launcher';
import { Linking } from 'react-native';

export type SettingsIntent =
  | 'android.settings.VPN_SETTINGS'
  | 'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS';

/**
 * Opens a page of the system settings and resolves when the member is back. Rejects where the
 * platform has no such page, and while an earlier one is still open.
 */
export async function openSettings(intent: SettingsIntent): Promise<void> {
  await IntentLauncher.startActivityAsync(intent);
}

/** Opens this app's own page in the system settings, which every phone has. */
export function openAppSettings(): Promise<void> {
  return Linking.openSettings();
}
