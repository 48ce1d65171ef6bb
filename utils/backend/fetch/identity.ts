import { appInfo } from '@/platform/app-info';
import { currentBrand, currentEnv } from '@/utils/backend/runtime-config';
import { asText } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';

/** The body key under which sign-in requests carry the brand id. */
export const brandPayloadKey = 'brand';

let markerFired = false;

export function readAppVersion(): string {
  return asText(appInfo.version()) ?? 'unknown';
}

/** What every request to the backend says about the client. */
export function apiHeaders(): Record<string, string> {
  const version = readAppVersion();
  if (!markerFired) {
    markerFired = true;
    fireMarker('sprint28-w2-99-x-app-version-header-applied', { platform: appInfo.platform, version });
  }
  const environment = currentEnv();
  return {
    'X-Brand': currentBrand(),
    'x-app-version': version,
    'x-platform': appInfo.platform,
    ...(environment && environment !== 'prod' && { 'x-app-env': environment }),
  };
}
