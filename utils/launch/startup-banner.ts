import { devConsole } from '@/platform/console';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';

const WIRED = {
  agent16_tls_rotation: true,
  agent17_outbound_ban: true,
  agent19_vless_fb: true,
  phase4_bundled_srs: true,
};

/** The connection features that are part of this build. */
export function buildPhase4FeaturesCheck() {
  return {
    ...WIRED,
    agent18_time_of_day: 'server-push',
    phase1_cn_cidr: 'vedo:773 hardcoded',
    allWired: Object.values(WIRED).every(Boolean),
  };
}

/** One bit a feature, the first feature in the last place. */
function featureMask(): string {
  return Object.values(WIRED).map(Number).reverse().join('');
}

let emitted = false;

/** Tells log and backend once a process which features the build has. */
export function emitPhase4StartupBanner({ force = false } = {}) {
  const features = buildPhase4FeaturesCheck();
  if (emitted && !force) return features;
  emitted = true;
  devConsole.log('[cfg] Phase4 features check', features);
  logApp('info', '[cfg] Phase4 features check', features);
  reportConnectivity({ nodeId: 0, eventType: 'phase4_features_check', errorCode: `phase4:${featureMask()}:android` });
  return features;
}
