import { appInfo } from '@/platform/app-info';
import { asText } from '@/utils/common/check';

interface HardwareId {
  value: string | null;
  source: 'android_id' | null;
  trust: 'hardware' | 'none';
}

/** Values that whole series of phones share. */
const KNOWN_BAD = ['9774d56d682e549c', '0000000000000000'];

let trusted: HardwareId | null = null;

export function getAndroidId(): string | null {
  try {
    return asText(appInfo.androidId());
  } catch {
    return null; // A device that refuses its id has none.
  }
}

function isTrustworthy(androidId: string): boolean {
  const id = androidId.trim().toLowerCase();
  return id.length >= 8 && !KNOWN_BAD.includes(id) && !/^[0-]*$/.test(id);
}

/** The Android ID, when it really tells this device from others. An untrusted one is asked for again next time. */
export async function getHardwareId(): Promise<HardwareId> {
  if (trusted) return trusted;
  const value = getAndroidId();
  if (value === null || !isTrustworthy(value)) return { value: null, source: null, trust: 'none' };
  trusted = { value, source: 'android_id', trust: 'hardware' };
  return trusted;
}
