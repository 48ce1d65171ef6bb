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
  icon: './assets/icon.png',
  platforms: ['android', 'web'],
  runtimeVersion: { policy: 'appVersion' },
  android: {
    package: 'app.veltrane.client',
    versionCode,
    adaptiveIcon: {
      foregroundImage: './assets/adaptive-foreground.png',
      backgroundImage: './assets/adaptive-background.png',
      monochromeImage: './assets/adaptive-monochrome.png',
    },
  },
  web: { bundler: 'metro', output: 'single', favicon: './assets/favicon.png' },
  plugins: [
    'expo-router',
    ['expo-notifications', { icon: './assets/notification.png', color: '#058047' }],
    ['expo-splash-screen', { image: './assets/splash.png', imageWidth: 160, backgroundColor: '#e2f8ec' }],
  ],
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
