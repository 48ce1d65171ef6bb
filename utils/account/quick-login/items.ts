import { devConsole } from '@/platform/console';
import { secureStore } from '@/platform/secure-store';
import { asRecord, parseJson } from '@/utils/common/check';
import { parseQuickLoginCredentialMetadata, type QuickLoginCredentialMetadata } from './credential';

const BIOMETRIC_STORE_KEYS = {
  enabled: 'biometric_enabled',
  credential: 'biometric_refresh_token',
  credentialMetadata: 'biometric_credential_metadata_v2',
  pendingRemoteRevoke: 'biometric_pending_remote_revoke_v1',
  declined: 'biometric_declined_v2',
  rebindRequired: 'biometric_rebind_required_v1',
  boundUsername: 'biometric_bound_username',
  pendingBoundUsername: 'biometric_pending_bound_username',
} as const;
const LONGEST_METADATA = 1_024;

type Item = keyof typeof BIOMETRIC_STORE_KEYS;

/** Says that the credential is the refresh token itself, as the backend issued none for the device. */
export const LEGACY_REFRESH_METADATA = { kind: 'legacy_refresh', version: 1 } as const;

type StoredMetadata = QuickLoginCredentialMetadata | typeof LEGACY_REFRESH_METADATA;

// No item asks for the lock inside the store, or each renewal would show a prompt: the app asks before a sign-in.
export const readItem = (item: Item) => secureStore.get(BIOMETRIC_STORE_KEYS[item]);
export const writeItem = (item: Item, value: string) => secureStore.set(BIOMETRIC_STORE_KEYS[item], value);
export const removeItem = (item: Item) => secureStore.delete(BIOMETRIC_STORE_KEYS[item]);

/** For a write that the work in hand can do without. */
export function tolerated(write: Promise<unknown>): Promise<void> {
  return write.then(
    () => undefined,
    () => devConsole.warn('[QuickLogin] the secure store refused a write'),
  );
}

const readOrNull = (item: Item) => readItem(item).catch(() => null);

async function readJson(item: Item): Promise<unknown> {
  const text = await readOrNull(item);
  return text && text.length <= LONGEST_METADATA ? parseJson(text) : null;
}

/** Null when the flag cannot be read, which is neither on nor off. */
export async function getBiometricEnabledState(): Promise<boolean | null> {
  try {
    return (await readItem('enabled').catch(() => readItem('enabled'))) === 'true';
  } catch {
    return null;
  }
}

export const isBiometricEnabled = async () => (await getBiometricEnabledState()) === true;
export const isBiometricDeclined = async () => (await readOrNull('declined')) === 'true';
export const clearDeclined = () => removeItem('declined');

/** Only an earlier install can have left this flag. */
export const isBiometricRebindRequired = async () => (await readOrNull('rebindRequired')) === 'true';

export const getBiometricBoundUsername = () => readOrNull('boundUsername');
export const clearPendingBiometricBoundUsername = () => tolerated(removeItem('pendingBoundUsername'));

/** Names whose quick sign-in it will be, should an enable succeed. */
export function stagePendingBiometricBoundUsername(username: string): Promise<void> {
  return username ? tolerated(writeItem('pendingBoundUsername', username)) : clearPendingBiometricBoundUsername();
}

export async function getQuickLoginCredentialMetadata(): Promise<StoredMetadata | null> {
  const value = asRecord(await readJson('credentialMetadata'));
  const isLegacy = value?.['kind'] === LEGACY_REFRESH_METADATA.kind && value['version'] === LEGACY_REFRESH_METADATA.version;
  return isLegacy ? LEGACY_REFRESH_METADATA : parseQuickLoginCredentialMetadata(value);
}

export const hasDeviceCredential = async () => (await getQuickLoginCredentialMetadata())?.kind === 'device';
export const writeMetadata = (metadata: StoredMetadata) => writeItem('credentialMetadata', JSON.stringify(metadata));

/** Follows every write of a newer credential. */
export async function describeCredential(metadata: StoredMetadata): Promise<void> {
  await writeMetadata(metadata);
  await removeItem('rebindRequired');
}

export const readPendingRevoke = async () => parseQuickLoginCredentialMetadata(await readJson('pendingRemoteRevoke'));
