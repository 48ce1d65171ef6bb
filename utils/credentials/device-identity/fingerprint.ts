import { devConsole } from '@/platform/console';
import { randomUuid } from '@/platform/random';
import { secureStore } from '@/platform/secure-store';
import { BRAND_FEATURES } from '@/utils/brand';
import { sha256Hex } from '@/utils/common/hash';
import { fireMarker } from '@/utils/fire-marker';
import { getHardwareId } from './hardware-id';

const KEY = 'device_fingerprint';
const HARDWARE = 'ha:';
const LOW_TRUST = 'lt:';

/** One reading for every caller of this process; it never rejects. */
let known: Promise<string> | null = null;

const store = (value: string) => secureStore.set(KEY, value, { alwaysReadable: true });

function makeUntrusted(): string {
  fireMarker('sprint59-fingerprint-untrusted', { platform: 'android' });
  return LOW_TRUST + randomUuid();
}

async function mint(): Promise<string> {
  if (!BRAND_FEATURES.enableFreeTrial) return LOW_TRUST + randomUuid();
  const { trust, value } = await getHardwareId();
  return trust === 'hardware' && value !== null ? HARDWARE + sha256Hex(value).slice(0, 40) : makeUntrusted();
}

/** Replaces a fingerprint of an older form. */
async function migrate(old: string): Promise<string> {
  const fresh = await mint();
  // The next start migrates again when this write fails.
  await store(fresh).catch(() => undefined);
  const form = old.startsWith('hw:') ? 'hw:' : 'bare-uuid';
  devConsole.log(`[DeviceFingerprint] migrate 舊 ${form} 指紋 → ${fresh.slice(0, 3)}...`);
  return fresh;
}

async function readOrMint(): Promise<string> {
  const stored = await secureStore.get(KEY, { alwaysReadable: true });
  if (stored) return stored.startsWith(HARDWARE) || stored.startsWith(LOW_TRUST) ? stored : migrate(stored);
  const fresh = await mint();
  await store(fresh);
  devConsole.log('[DeviceFingerprint] 生成新指紋 (android):', `${fresh.slice(0, 8)}...`);
  return fresh;
}

/** The session is tied to the fingerprint, so this is the same one wherever the phone's own id is trusted. */
async function makeTemporary(error: unknown): Promise<string> {
  devConsole.error('[DeviceFingerprint] 讀取/寫入失敗:', error);
  if (BRAND_FEATURES.enableFreeTrial) {
    devConsole.warn('[DeviceFingerprint] 安全儲存失敗，使用臨時指紋');
    return mint();
  }
  devConsole.warn('[DeviceFingerprint] 使用臨時指紋（非持久化）');
  return randomUuid();
}

/** Who this device is to the service: kept over restarts, or for this process while the store fails. */
export function getDeviceFingerprint(): Promise<string> {
  known ??= readOrMint().catch(makeTemporary);
  return known;
}

/** Forgets the fingerprint; the next call makes a new one. */
export async function clearDeviceFingerprint(): Promise<void> {
  known = null;
  // Without the delete the stored fingerprint simply stays in use.
  await secureStore.delete(KEY).catch(() => undefined);
}
