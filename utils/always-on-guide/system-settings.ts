/*
 * Opens a system settings page for the guide, and the app's own settings page when that fails.
 * Both exports share one helper and differ in the intent and the log line.
 */
import { openAppSettings, openSettings, type SettingsIntent } from '@/platform/settings-intent';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

async function openOrFallBack(intent: SettingsIntent, failureLine: string): Promise<void> {
  try {
    // Awaited inside the try, so that a rejection leads to the fallback and not to the caller.
    await openSettings(intent);
  } catch (error) {
    logApp('warn', failureLine, { error: errorMessage(error) });
    // With no page to open, the guide's words still show the way.
    await openAppSettings().catch(() => undefined);
  }
}

export const openSystemVpnSettings = (): Promise<void> =>
  openOrFallBack('android.settings.VPN_SETTINGS', 'always-on-vpn-guide: sendIntent VPN_SETTINGS 失敗,fallback 一般設定');

export const openBatteryOptimizationSettings = (): Promise<void> =>
  openOrFallBack(
    'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS',
    'always-on-vpn-guide: sendIntent BATTERY_OPTIMIZATION 失敗',
  );
