import { keyValue } from '@/platform/key-value';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { logApp } from '@/utils/logger';

const REPORTED_KEY = 'device_install_reported_v1';

let shortId: Promise<string> | null = null;
let legacyShortId: Promise<string> | null = null;

function deriveShortToken(text: string): string {
  return text.replace(/[^0-9a-f]/gi, '').toUpperCase().slice(0, 8).padEnd(8, '0');
}

/** Eight characters by which a member can name this device to the support. */
export function shortDeviceId(): Promise<string> {
  shortId ??= getDeviceFingerprint().then((text) => deriveShortToken(text.replace(/^(ha|lt):/i, '')));
  return shortId;
}

/** The handle of earlier versions, which took the fingerprint's prefix for a part of it. */
export function legacyShortDeviceId(): Promise<string> {
  legacyShortId ??= getDeviceFingerprint().then(deriveShortToken);
  return legacyShortId;
}

/** Notes the first launch of an installation in the log. Never rejects. */
export async function reportInstallOnce(): Promise<void> {
  try {
    if ((await keyValue.get(REPORTED_KEY)) !== null) return;
    const [deviceId, legacyDeviceId] = await Promise.all([shortDeviceId(), legacyShortDeviceId()]);
    logApp('info', 'device install tracked (first launch)', { deviceId, legacyDeviceId, platform: 'android' });
    await keyValue.set(REPORTED_KEY, String(Date.now()));
  } catch {
    // The next launch tries again.
  }
}
