import { appInfo } from '@/platform/app-info';
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asText, errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { readNetworks } from './networks';

const SEEN_KEY = 'android16.lastSeenVersionCode';
const UPDATED_KEY = 'android16.lastPostUpdateAt';
/** Below this level of Android an update does not disturb the tunnel's networks. */
const LOWEST_API_LEVEL = 33;
const MARKER = '[sprint27-2.0.31-a7-post-update-vpn-bind-applied]';

/** Finds the first start after an update, and notes how the phone's networks stand at it. Never rejects. */
export async function runAndroid16PostUpdateProbe(): Promise<boolean> {
  const networks = await readNetworks();
  const codes = [appInfo.androidVersionCode(), networks['versionCode']];
  const versionCode = codes.map(asFiniteNumber).find((code) => code !== null && code > 0);
  if (!versionCode) return false;

  let isUpdated = false;
  try {
    const previousVersionCode = Number(await keyValue.get(SEEN_KEY));
    isUpdated = previousVersionCode > 0 && versionCode > previousVersionCode;
    const sdkInt = asFiniteNumber(networks['sdkInt']) ?? 0;
    if (isUpdated && sdkInt >= LOWEST_API_LEVEL) {
      logApp('warn', `${MARKER} detected`, {
        versionCode,
        previousVersionCode,
        sdkInt,
        allNetworkCount: asFiniteNumber(networks['allNetworkCount']) ?? 0,
        networksHaveVpn: networks['networksHaveVpn'] === true,
        networksHaveNonVpn: networks['networksHaveNonVpn'] === true,
        activeNetworkHasVpn: networks['activeNetworkHasVpn'] === true,
        possibleLeak: networks['possibleLeak'] === true,
        brand: asText(networks['brand']) ?? '',
        model: asText(networks['model']) ?? '',
        error: asText(networks['error']),
      });
      // The time only dates later warnings.
      await keyValue.set(UPDATED_KEY, String(Date.now())).catch(() => undefined);
    }
    await keyValue.set(SEEN_KEY, String(versionCode));
  } catch (error) {
    logApp('warn', `${MARKER} storage error`, { versionCode, error: errorMessage(error) });
  }
  return isUpdated;
}
