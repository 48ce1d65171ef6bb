import {
  metadataForDeviceCredential,
  parseSerializedDeviceQuickLoginCredential,
  serializeDeviceQuickLoginCredential,
  type DeviceQuickLoginCredential,
} from './credential';
import {
  describeCredential,
  getQuickLoginCredentialMetadata,
  isBiometricEnabled,
  LEGACY_REFRESH_METADATA,
  readItem,
  tolerated,
  writeItem,
  writeMetadata,
} from './items';
import { queueCredentialWrite } from './write-order';

async function followRefreshToken(refreshToken: string, isSuperseded: () => boolean): Promise<void> {
  if (isSuperseded() || !(await isBiometricEnabled())) return;
  const metadata = await getQuickLoginCredentialMetadata();
  if (metadata?.kind === 'device') return;
  // A device credential that has lost its metadata gets them back, and stays.
  const device = metadata ? null : parseSerializedDeviceQuickLoginCredential(await readItem('credential'));
  if (isSuperseded()) return;
  if (device) return writeMetadata(metadataForDeviceCredential(device));
  await writeItem('credential', refreshToken);
  await describeCredential(LEGACY_REFRESH_METADATA);
}

/** Where the credential is the refresh token itself, it follows each renewal. Never rejects. */
export async function syncProtectedBiometricRefreshToken(refreshToken: string | null, isAnonymous: boolean): Promise<void> {
  if (!refreshToken || isAnonymous) return;
  await tolerated(queueCredentialWrite((isSuperseded) => followRefreshToken(refreshToken, isSuperseded)));
}

/** Writes the secret of a queued write; rejects when the write is no longer wanted. */
export async function writeDeviceSecret(serialized: string, isSuperseded: () => boolean): Promise<void> {
  throwIfSuperseded(isSuperseded);
  if (!(await isBiometricEnabled())) throw new Error('Quick login is no longer enabled');
  throwIfSuperseded(isSuperseded);
  await writeItem('credential', serialized);
}

function throwIfSuperseded(isSuperseded: () => boolean): void {
  if (isSuperseded()) throw new Error('Protected credential operation superseded');
}

/** Keeps the successor of a redeemed credential. When this rejects, the caller has to revoke it. */
export async function storeRotatedDeviceQuickLoginCredential(credential: DeviceQuickLoginCredential): Promise<void> {
  const serialized = serializeDeviceQuickLoginCredential(credential);
  await queueCredentialWrite(async (isSuperseded) => {
    await writeDeviceSecret(serialized, isSuperseded);
    throwIfSuperseded(isSuperseded);
    await describeCredential(metadataForDeviceCredential(credential));
  });
}
