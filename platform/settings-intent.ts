import * as IntentLauncher from 'expo-intent-launcher';

export type SettingsIntent =
  | 'android.settings.VPN_SETTINGS'
  | 'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS';

/** Opens a page of the system settings. Rejects where the platform has no such page. */
export async function openSettings(intent: SettingsIntent): Promise<void> {
  await IntentLauncher.startActivityAsync(intent);
}
