/*
 * Gathers facts about the app, the device and the user's region behind functions, so that each is
 * looked up when asked for and not when the module loads.
 */
import * as Application from 'expo-application';
import Constants from 'expo-constants';
import * as Device from 'expo-device';
import { getCalendars, getLocales } from 'expo-localization';

/** Facts of this installation. Each may be missing, and extras may be of any type. */
export const appInfo = {
  platform: 'android' as const,
  // A missing config or field gives undefined here, whereas the device facts below use null.
  version: (): unknown => Constants.expoConfig?.version,
  androidVersionCode: (): unknown => Constants.expoConfig?.android?.versionCode,
  extra: (name: string): unknown => Constants.expoConfig?.extra?.[name],
  applicationId: (): string | null => Application.applicationId,
  androidId: (): string | null => Application.getAndroidId(),
  deviceName: (): string | null => Device.deviceName,
  deviceBrand: (): string | null => Device.brand,
  deviceManufacturer: (): string | null => Device.manufacturer,
  deviceModel: (): string | null => Device.modelName,
  osVersion: (): string | null => Device.osVersion,
  apiLevel: (): number | null => Device.platformApiLevel,
  // The list is in the user's order of preference, so the first entry counts; an empty list gives
  // null.
  locale: (): string | null => getLocales()[0]?.languageTag ?? null,
  timeZone: (): string | null => getCalendars()[0]?.timeZone ?? null,
};
