import type { ExpoConfig } from 'expo/config';
import { AndroidConfig, withAndroidManifest, withAndroidStyles } from 'expo/config-plugins';

const version = '1.0.0';
const versionCode = 1;
const green = '#058047';

/**
 * Libraries ask for these, and the app has no use for them: it draws over nothing, keeps to its own files,
 * plans no notification, sets no badge and does not ask the shop where it was found.
 */
const UNUSED_PERMISSIONS = [
  'android.permission.SYSTEM_ALERT_WINDOW',
  'android.permission.READ_EXTERNAL_STORAGE',
  'android.permission.WRITE_EXTERNAL_STORAGE',
  'android.permission.RECEIVE_BOOT_COMPLETED',
  'com.google.android.finsky.permission.BIND_GET_INSTALL_REFERRER_SERVICE',
  'android.permission.READ_APP_BADGE',
  'com.sec.android.provider.badge.permission.READ',
  'com.sec.android.provider.badge.permission.WRITE',
  'com.htc.launcher.permission.READ_SETTINGS',
  'com.htc.launcher.permission.UPDATE_SHORTCUT',
  'com.sonyericsson.home.permission.BROADCAST_BADGE',
  'com.sonymobile.home.permission.PROVIDER_INSERT_BADGE',
  'com.anddoes.launcher.permission.UPDATE_COUNT',
  'com.majeur.launcher.permission.UPDATE_BADGE',
  'com.huawei.android.launcher.permission.CHANGE_BADGE',
  'com.huawei.android.launcher.permission.READ_SETTINGS',
  'com.huawei.android.launcher.permission.WRITE_SETTINGS',
  'com.oppo.launcher.permission.READ_SETTINGS',
  'com.oppo.launcher.permission.WRITE_SETTINGS',
  'me.everything.badger.permission.BADGE_COUNT_READ',
  'me.everything.badger.permission.BADGE_COUNT_WRITE',
];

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
    blockedPermissions: UNUSED_PERMISSIONS,
    allowBackup: false,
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
    // Keeps tokens, logs and stored settings also out of the move to a new phone, which "allowBackup" does not stop.
    'expo-secure-store',
    ['expo-notifications', { icon: './assets/notification.png', color: green }],
    ['expo-splash-screen', { image: './assets/splash.png', imageWidth: 160, backgroundColor: '#e2f8ec' }],
  ],
  extra: {
    brandMeta: { id: 'veltrane', buildType: 'Release', versionName: version, versionCode },
    // They name the build in the app's log.
    commitSha: process.env.COMMIT_SHA,
    buildTimestamp: process.env.BUILD_TIMESTAMP,
  },
};

/** The latency fallback and the preflight diagnostic ask over plain http, which Android refuses by default. */
const configWithHttp = withAndroidManifest(config, (manifest) => {
  for (const application of manifest.modResults.manifest.application ?? []) {
    application.$['android:usesCleartextTraffic'] = 'true';
  }
  return manifest;
});

/** Every page is light, also in the system's dark mode, where Android would put a grey band under its three buttons. */
const navigationBar = [
  { name: 'android:windowLightNavigationBar', value: 'true', targetApi: '27' },
  { name: 'android:enforceNavigationBarContrast', value: 'false', targetApi: '29' },
];

export default withAndroidStyles(configWithHttp, (styles) => {
  const { assignStylesValue, getAppThemeGroup } = AndroidConfig.Styles;
  for (const item of navigationBar) {
    styles.modResults = assignStylesValue(styles.modResults, { add: true, parent: getAppThemeGroup(), ...item });
  }
  return styles;
});
