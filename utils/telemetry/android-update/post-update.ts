import { appInfo } from '@/platform/app-info';
import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { describeNetworks, detectAndroid16NetworkAnomaly } from './networks';

const SEEN_KEY = 'android16.lastSeenVersionCode';
const UPDATED_KEY = 'android16.lastPostUpdateAt';
/** Below this level of Android an update does not disturb the tunnel's networks. */
const POST_UPDATE_MIN_SDK = 33;
const POST_UPDATE_AGE_MAX_MS = 3_600_000;
const MARKER = '[sprint27-2.0.31-a7-post-update-vpn-bind-applied]';

/** Finds the first start after an update, and notes how the phone's networks stand at it. Never rejects. */
export async function runAndroid16PostUpdateProbe(): Promise<boolean> {
  const networks = await detectAndroid16NetworkAnomaly();
  const codes = [appInfo.androidVersionCode(), networks.versionCode];
  const versionCode = codes.map(asFiniteNumber).find((code) => code !== null && code > 0);
  if (!versionCode) return false;

  let isPostUpdate = false;
  try {
    const previousVersionCode = Number(await keyValue.get(SEEN_KEY));
    isPostUpdate = previousVersionCode > 0 && versionCode > previousVersionCode;
    if (isPostUpdate && networks.sdkInt >= POST_UPDATE_MIN_SDK) {
      logApp('warn', `${MARKER} detected`, {
        versionCode,
        previousVersionCode,
        ...describeNetworks(networks),
        possibleLeak: networks.possibleLeak,
        error: networks.error ?? null,
      });
      // The time only dates later warnings.
      await keyValue.set(UPDATED_KEY, String(Date.now())).catch(() => undefined);
    }
    await keyValue.set(SEEN_KEY, String(versionCode));
  } catch (error) {
    logApp('warn', `${MARKER} storage error`, { versionCode, error: errorMessage(error) });
  }
  return isPostUpdate;
}

/** How long ago the app first started after an update; null unless that is known and within the hour. */
export async function readPostUpdateAgeMs(now = Date.now()): Promise<number | null> {
  const updatedAt = Number(await keyValue.get(UPDATED_KEY).catch(() => null));
  const ageMs = now - updatedAt;
  return updatedAt > 0 && ageMs >= 0 && ageMs <= POST_UPDATE_AGE_MAX_MS ? ageMs : null;
}
