/*
 * Reads this device's id from the native module and checks the form of device bindings, both its
 * own and those found in replies or storage. An id is bound to its platform by a prefix, and the
 * platform in turn fixes the storage strategy. The resolver tells a missing id from a malformed
 * one, a difference that getCanonicalDeviceBinding drops.
 */
import { deviceManagerModule } from '@/platform/native-modules';
import { asText, type JsonRecord } from '@/utils/common/check';

type DevicePlatform = 'android' | 'ios';

export interface DeviceBinding {
  deviceId: string;
  platform: DevicePlatform;
}

/** A device, and the way in which it keeps its secret. */
export interface StorageBinding extends DeviceBinding {
  storageStrategy: string;
}

/**
 * Testing either member narrows the other: a binding is present exactly when the reason is "ok".
 */
export type CanonicalDeviceBindingResult =
  | { binding: DeviceBinding; reason: 'ok' }
  | { binding: null; reason: 'unavailable' | 'format_mismatch' };

const currentPlatform = 'android';
/**
 * Version 4 in lowercase only: the third group starts with 4, the fourth with 8, 9, a or b.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID.test(value);

/**
 * For "android" the UUID must start at index 8, after the seven letters and the hyphen, and run to
 * the end.
 */
function isDeviceIdOf(platform: DevicePlatform, deviceId: unknown): deviceId is string {
  return typeof deviceId === 'string' && deviceId.startsWith(`${platform}-`) && isUuid(deviceId.slice(platform.length + 1));
}

export function storageStrategyFor(platform: DevicePlatform): string {
  return platform === 'ios' ? 'ios_keychain_biometry_current_set' : 'android_keystore_manual_auth';
}

/** Null unless the three members fit one another. */
export function parseStorageBinding({ deviceId, platform, storageStrategy }: JsonRecord): StorageBinding | null {
  if (platform !== 'android' && platform !== 'ios') return null;
  if (!isDeviceIdOf(platform, deviceId) || storageStrategy !== storageStrategyFor(platform)) return null;
  return { deviceId, platform, storageStrategy };
}

async function readDeviceId(): Promise<string | null> {
  try {
    // A missing module or method gives undefined here instead of throwing.
    return asText(await deviceManagerModule()?.getDeviceId?.());
  } catch {
    return null; // The caller reports the id as unavailable.
  }
}

/** This device as the backend knows it. Never rejects. */
export async function resolveCanonicalDeviceBinding(): Promise<CanonicalDeviceBindingResult> {
  const deviceId = await readDeviceId();
  if (deviceId === null) return { binding: null, reason: 'unavailable' };
  // An id with the prefix of the other platform ends here as well.
  if (!isDeviceIdOf(currentPlatform, deviceId)) return { binding: null, reason: 'format_mismatch' };
  return { binding: { deviceId, platform: currentPlatform }, reason: 'ok' };
}

export async function getCanonicalDeviceBinding(): Promise<DeviceBinding | null> {
  return (await resolveCanonicalDeviceBinding()).binding;
}
