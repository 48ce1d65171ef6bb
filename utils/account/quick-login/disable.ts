import { getBiometricBoundUsername, getQuickLoginCredentialMetadata, removeItem } from './items';
import { waitForPendingBiometricCredentialMigration } from './migration';
import { retryPendingQuickLoginCredentialRevoke, revokeOrQueueDeviceQuickLoginCredential } from './revoke';
import { beginGeneration } from './write-order';

/** The user's "don't ask again" and an owed revoke stay. */
const REMOVED = [
  'credential',
  'credentialMetadata',
  'enabled',
  'boundUsername',
  'pendingBoundUsername',
  'rebindRequired',
] as const;

/** Switches quick sign-in off on this device only. */
export async function disableBiometric(): Promise<void> {
  beginGeneration();
  for (const item of REMOVED) await removeItem(item);
}

/** Rejects, and leaves quick sign-in on, for as long as the backend may still accept a credential of this device. */
export async function revokeAndDisableBiometric(): Promise<void> {
  await waitForPendingBiometricCredentialMigration();
  await retryPendingQuickLoginCredentialRevoke({ strict: true });
  const metadata = await getQuickLoginCredentialMetadata();
  if (metadata?.kind === 'device' && !(await revokeOrQueueDeviceQuickLoginCredential(metadata))) {
    throw new Error('Quick-login credential revoke failed');
  }
  await disableBiometric();
}

/** Switches off the quick sign-in of another user than the one who signs in, and resolves to whether it did. */
export async function wipeProtectedBiometricForUserSwitch(username: string): Promise<boolean> {
  const bound = await getBiometricBoundUsername();
  if (!username || !bound || bound === username) return false;
  await disableBiometric();
  return true;
}
