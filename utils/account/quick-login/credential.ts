/*
 * Turns untrusted values, from replies or from storage, into quick sign-in credentials, and
 * credentials into stored text or into metadata without the secret. Reading and writing both pass
 * through parseDeviceQuickLoginCredential, so a stored credential meets the same rules as a
 * received one. The device part of those rules comes from parseStorageBinding. The parsers answer
 * null to bad input, while serializing throws.
 */
import { QUICK_LOGIN_SECRET_PREFIX } from '@/settings/quick-login';
import { asRecord, isRecord, parseJson } from '@/utils/common/check';
import { isUuid, parseStorageBinding, type DeviceBinding, type StorageBinding } from './device';

/**
 * Counted in characters and checked before parsing, so overlong text is never handed to the JSON
 * parser.
 */
const LONGEST_SERIALIZED = 2_048;

/** Good for one sign-in, which brings its successor: the same id, a greater generation and a new secret. */
export interface DeviceQuickLoginCredential extends StorageBinding {
  version: 1;
  credentialId: string;
  /** Leaves the secure store only in the request that redeems it. */
  secret: string;
  generation: number;
  expiresAt: string;
}

/** Names a credential without its secret: enough to revoke it, and readable without a prompt. */
export interface QuickLoginCredentialMetadata extends StorageBinding {
  kind: 'device';
  version: 1;
  credentialId: string;
}

/**
 * The prefix must be followed by exactly 64 lowercase hex digits; capitals are refused.
 */
function isSecret(value: unknown): value is string {
  const prefix = QUICK_LOGIN_SECRET_PREFIX;
  return typeof value === 'string' && value.startsWith(prefix) && /^[0-9a-f]{64}$/.test(value.slice(prefix.length));
}

/**
 * With expected given, a well-formed credential of another device or platform is refused too.
 */
export function parseDeviceQuickLoginCredential(value: unknown, expected?: DeviceBinding): DeviceQuickLoginCredential | null {
  if (!isRecord(value)) return null;
  const { version, credentialId, secret, generation, expiresAt } = value;
  const binding = parseStorageBinding(value);
  if (!binding || version !== 1 || !isUuid(credentialId) || !isSecret(secret)) return null;
  // Zero is a valid generation. Fractions and numbers beyond the safe integers are not, as they
  // could not be compared exactly.
  if (typeof generation !== 'number' || !Number.isSafeInteger(generation) || generation < 0) return null;
  // Tests only that the date can be read; one in the past passes as well.
  if (typeof expiresAt !== 'string' || Number.isNaN(Date.parse(expiresAt))) return null;
  if (expected && (binding.deviceId !== expected.deviceId || binding.platform !== expected.platform)) return null;
  // Built from the checked members alone, so extra ones in the input are dropped.
  return { version, credentialId, secret, generation, expiresAt, ...binding };
}

/** The credential in a reply. It belongs to the device that asked, whichever one the reply names. */
export function credentialOfReply(value: unknown, { deviceId, platform }: DeviceBinding): DeviceQuickLoginCredential | null {
  // The asking device's members come last and so override the reply's. The storage strategy is
  // still the reply's own and must fit the platform.
  return parseDeviceQuickLoginCredential({ ...asRecord(value), deviceId, platform });
}

export function serializeDeviceQuickLoginCredential(credential: DeviceQuickLoginCredential): string {
  const valid = parseDeviceQuickLoginCredential(credential);
  if (!valid) throw new Error('Invalid device quick-login credential');
  // The kind is no member of the credential, but reading the text back requires it.
  return JSON.stringify({ kind: 'device', ...valid });
}

export function parseSerializedDeviceQuickLoginCredential(text: string | null): DeviceQuickLoginCredential | null {
  const value = text && text.length <= LONGEST_SERIALIZED ? asRecord(parseJson(text)) : null;
  return value?.['kind'] === 'device' ? parseDeviceQuickLoginCredential(value) : null;
}

export function metadataForDeviceCredential(credential: DeviceQuickLoginCredential): QuickLoginCredentialMetadata {
  const { credentialId, deviceId, platform, storageStrategy } = credential;
  return { kind: 'device', version: 1, credentialId, deviceId, platform, storageStrategy };
}

export function parseQuickLoginCredentialMetadata(value: unknown): QuickLoginCredentialMetadata | null {
  if (!isRecord(value)) return null;
  const { kind, version, credentialId } = value;
  const binding = parseStorageBinding(value);
  if (!binding || kind !== 'device' || version !== 1 || !isUuid(credentialId)) return null;
  return { kind, version, credentialId, ...binding };
}
