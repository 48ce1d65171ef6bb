import type { ExpoConfig } from 'expo/config';
import { withAndroidManifest } from 'expo/config-plugins';

const version = '1.0.0';
const versionCode = 1;
const green = '#058047';

const config: ExpoConfig = {
  name: 'Veltrane',
  slug: 'veltrane',
  scheme: 'veltrane',
  version,
  orientation: 'portrait',
  primaryColor: green,
  icon: './assets/icon.png',
  platforms: ['android', 'web'],
  runtimeVersion: { policy: 'appVersion' },
  android: {
    package: 'app.veltrane.client',
    versionCode,
    // The project template and the file library ask for these; the app draws over nothing and keeps to its own files.
    blockedPermissions: [
      'android.permission.SYSTEM_ALERT_WINDOW',
      'android.permission.READ_EXTERNAL_STORAGE',
      'android.permission.WRITE_EXTERNAL_STORAGE',
    ],
    adaptiveIcon: {
      foregroundImage: './assets/adaptive-foreground.png',
      backgroundImage: './assets/adaptive-background.png',
      monochromeImage: './assets/adaptive-monochrome.png',
    },
  },
  web: { bundler: 'metro', output: 'single', lang: 'zh-CN', favicon: './assets/favicon.png' },
  plugins: [
    // The router's page of all routes is a developer's tool that any link could open.
    ['expo-router', { sitemap: false }],
    // Keeps tokens, logs and stored settings out of backups: sealed tokens cannot be opened on another phone.
    'expo-secure-store',
    ['expo-notifications', { icon: './assets/notification.png', color: green }],
    ['expo-splash-screen', { image: './assets/splash.png', imageWidth: 160, backgroundColor: '#e2f8ec' }],
  ],
  extra: {
    brandMeta: { id: 'veltrane', buildType: 'Release', versionName: version, versionCode },
  },
};

/** The latency fallback and the preflight diagnostic ask over plain http, which Android refuses by default. */
export default withAndroidManifest(config, (manifest) => {
  for (const application of manifest.modResults.manifest.application ?? []) {
    application.$['android:usesCleartextTraffic'] = 'true';
  }
  return manifest;
});
