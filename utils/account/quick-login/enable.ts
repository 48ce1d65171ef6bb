import { tokenManager } from '@/utils/credentials/token-manager';
import { metadataForDeviceCredential, serializeDeviceQuickLoginCredential } from './credential';
import { issueDeviceQuickLoginCredential } from './issue';
import { clearDeclined, LEGACY_REFRESH_METADATA, readItem, removeItem, tolerated, writeItem, writeMetadata } from './items';
import { authenticate, ENABLE_AUTH_PROMPT, isBiometricAvailable } from './lock';
import { revokeOrQueueDeviceQuickLoginCredential } from './revoke';
import { beginGeneration } from './write-order';

export type QuickLoginEnableFailure = 'unavailable' | 'cancelled' | 'auth_failed' | 'storage_failed';

let lastEnableFailure: QuickLoginEnableFailure | null = null;
let lastEnable: Promise<unknown> | null = null;
let isSigningOut = false;

async function bindPendingUsername(): Promise<void> {
  const username = await readItem('pendingBoundUsername');
  if (!username) return;
  await writeItem('boundUsername', username);
  await removeItem('pendingBoundUsername');
}

/** When this rejects, it has left nothing behind. */
async function enableBiometric(refreshToken: string): Promise<void> {
  beginGeneration();
  const issued = await issueDeviceQuickLoginCredential();
  const credential = issued.status === 'issued' ? issued.credential : null;
  const metadata = credential && metadataForDeviceCredential(credential);
  try {
    await writeItem('credential', credential ? serializeDeviceQuickLoginCredential(credential) : refreshToken);
    await writeMetadata(metadata ?? LEGACY_REFRESH_METADATA);
    await writeItem('enabled', 'true');
    await clearDeclined();
    await removeItem('rebindRequired');
  } catch (error) {
    if (metadata) await revokeOrQueueDeviceQuickLoginCredential(metadata);
    for (const item of ['credential', 'credentialMetadata', 'enabled'] as const) await tolerated(removeItem(item));
    throw error;
  }
  await tolerated(bindPendingUsername());
}

async function tryToEnable(refreshToken: string): Promise<QuickLoginEnableFailure | null> {
  const epoch = tokenManager.getMutationEpoch('legacy');
  if (!(await isBiometricAvailable())) return 'unavailable';
  const check = await authenticate(ENABLE_AUTH_PROMPT);
  if (check !== 'passed') return check;
  // The session may have ended behind this prompt or an earlier one, and nothing of it may be left on the device.
  const hasSession = tokenManager.getTokenSync() !== null && tokenManager.isMutationEpoch(epoch, 'legacy');
  if (isSigningOut || !hasSession) return 'cancelled';
  const enable = enableBiometric(refreshToken).then(
    () => null,
    () => 'storage_failed' as const,
  );
  lastEnable = enable;
  return enable;
}

/** Switches quick sign-in on once the user has unlocked the phone. Resolves to whether it is on; never rejects. */
export async function verifyAndEnableBiometric(refreshToken: string): Promise<boolean> {
  lastEnableFailure = await tryToEnable(refreshToken);
  return lastEnableFailure === null;
}

/** Why the last enable failed. It is told once. */
export function consumeLastQuickLoginEnableFailure(): QuickLoginEnableFailure | null {
  const failure = lastEnableFailure;
  lastEnableFailure = null;
  return failure;
}

/** Runs a sign-out so that no credential slips past it: one that is on its way is stored first, and no other follows. */
export async function withoutEnabling(signOut: () => Promise<void>): Promise<void> {
  isSigningOut = true;
  try {
    await lastEnable;
    await signOut();
  } finally {
    isSigningOut = false;
  }
}
