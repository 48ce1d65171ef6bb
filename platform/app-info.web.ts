import Constants from 'expo-constants';
import type { appInfo as nativeInfo } from './app-info';

/** The app runs its phone's code in a browser; facts that only a phone has are missing. */
export const appInfo: typeof nativeInfo = {
  platform: 'android',
  version: () => Constants.expoConfig?.version,
  androidVersionCode: () => Constants.expoConfig?.android?.versionCode,
  extra: (name) => Constants.expoConfig?.extra?.[name],
  applicationId: () => null,
  androidId: () => null,
  deviceName: () => null,
  deviceBrand: () => null,
  deviceManufacturer: () => null,
  deviceModel: () => null,
  osVersion: () => null,
  apiLevel: () => null,
  locale: () => navigator.language,
  timeZone: () => Intl.DateTimeFormat().resolvedOptions().timeZone,
};
