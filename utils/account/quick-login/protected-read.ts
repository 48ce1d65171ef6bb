/*
 * Reads the stored quick sign-in credential behind the phone's lock and tells which of two kinds
 * it is. The unlock comes first, and the secret is read only once it has passed. A failed unlock
 * or read ends as 'unreadable' and leaves the credential in place, whereas an empty item switches
 * the feature off.
 */
import {
  metadataForDeviceCredential,
  parseSerializedDeviceQuickLoginCredential,
  type DeviceQuickLoginCredential,
} from './credential';
import { disableBiometric } from './disable';
import { isBiometricRebindRequired, LEGACY_REFRESH_METADATA, readItem, removeItem, tolerated, writeMetadata } from './items';
import { authenticate, SIGN_IN_AUTH_PROMPT } from './lock';

type ProtectedCredential =
  | { kind: 'device'; value: DeviceQuickLoginCredential }
  | { kind: 'legacy_refresh'; refreshToken: string };

export type ProtectedQuickLoginCredentialResult =
  | { status: 'ok'; credential: ProtectedCredential }
  | { status: 'missing' }
  | { status: 'unreadable' };

async function readCredential(): Promise<ProtectedQuickLoginCredentialResult> {
  const stored = await readItem('credential');
  if (!stored) {
    await disableBiometric();
    return { status: 'missing' };
  }
  const value = parseSerializedDeviceQuickLoginCredential(stored);
  // The stored text alone decides the kind: what does not parse as a device credential is taken
  // for a refresh token. The metadata is rewritten to match, which repairs a lost or stale one.
  await tolerated(writeMetadata(value ? metadataForDeviceCredential(value) : LEGACY_REFRESH_METADATA));
  return { status: 'ok', credential: value ? { kind: 'device', value } : { kind: 'legacy_refresh', refreshToken: stored } };
}

/** The credential, once the user has unlocked the phone. Without one, quick sign-in is switched off. Never rejects. */
export async function getProtectedQuickLoginCredentialResult(): Promise<ProtectedQuickLoginCredentialResult> {
  if (await isBiometricRebindRequired()) await tolerated(removeItem('rebindRequired'));
  if ((await authenticate(SIGN_IN_AUTH_PROMPT)) !== 'passed') return { status: 'unreadable' };
  return readCredential().catch(() => ({ status: 'unreadable' }));
}

export async function getProtectedRefreshToken(): Promise<string | null> {
  const result = await getProtectedQuickLoginCredentialResult();
  // A device credential gives null just as a failed unlock does.
  return result.status === 'ok' && result.credential.kind === 'legacy_refresh' ? result.credential.refreshToken : null;
}
