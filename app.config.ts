import type { ExpoConfig } from 'expo/config';
import { withAndroidManifest } from 'expo/config-plugins';

const version = '1.0.0';
const versionCode = 1;

const config: ExpoConfig = {
  name: 'Veltrane',
  slug: 'veltrane',
  scheme: 'veltrane',
  version,
  orientation: 'portrait',
  userInterfaceStyle: 'light',
  platforms: ['android', 'web'],
  runtimeVersion: { policy: 'appVersion' },
  android: { package: 'app.veltrane.client', versionCode },
  web: { bundler: 'metro', output: 'single' },
  plugins: ['expo-router'],
  extra: {
    brandMeta: { id: 'veltrane', buildType: 'Release', versionName: version, versionCode },
  },
};

/** Connectivity checks ask captive portals over plain http, which Android refuses by default. */
export default withAndroidManifest(config, (manifest) => {
  for (const application of manifest.modResults.manifest.application ?? []) {
    application.$['android:usesCleartextTraffic'] = 'true';
  }
  return manifest;
});
