import { metadataForDeviceCredential, serializeDeviceQuickLoginCredential } from './credential';
import { issueDeviceQuickLoginCredential } from './issue';
import { describeCredential, hasDeviceCredential, isBiometricEnabled } from './items';
import { revokeOrQueueDeviceQuickLoginCredential } from './revoke';
import { writeDeviceSecret } from './rotation';
import { queueCredentialWrite, watchGeneration } from './write-order';

let migrationInFlight: Promise<void> | null = null;

async function migrate(): Promise<void> {
  if (!(await isBiometricEnabled()) || (await hasDeviceCredential())) return;
  const hasMoved = watchGeneration();
  const issued = await issueDeviceQuickLoginCredential();
  if (issued.status !== 'issued') return;
  const metadata = metadataForDeviceCredential(issued.credential);
  const throwIfMoved = () => {
    if (hasMoved()) throw new Error('Protected credential generation changed');
  };
  try {
    throwIfMoved();
    await queueCredentialWrite(async (isSuperseded) => {
      await writeDeviceSecret(serializeDeviceQuickLoginCredential(issued.credential), isSuperseded);
      // From here on a later write does not count: without the metadata it would put a refresh token over the secret.
      throwIfMoved();
      await describeCredential(metadata);
    });
  } catch {
    // A credential that this device does not hold must not stay alive.
    await revokeOrQueueDeviceQuickLoginCredential(metadata);
  }
}

/** Trades a kept refresh token for a credential of the device. Callers at the same time share one run; never rejects. */
export function migrateProtectedBiometricCredentialIfNeeded(): Promise<void> {
  migrationInFlight ??= migrate().finally(() => {
    migrationInFlight = null;
  });
  return migrationInFlight;
}

export async function waitForPendingBiometricCredentialMigration(): Promise<void> {
  await migrationInFlight;
}
