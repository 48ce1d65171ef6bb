import { Linking } from 'react-native';

export type SettingsIntent =
  | 'android.settings.VPN_SETTINGS'
  | 'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS';

/** Opens a page of the system settings, and waits for nothing that happens there. Rejects where there is no such page. */
export function openSettings(intent: SettingsIntent): Promise<void> {
  return Linking.sendIntent(intent);
}

/** Opens this app's own page in the system settings, which every phone has. */
export function openAppSettings(): Promise<void> {
  return Linking.openSettings();
}
