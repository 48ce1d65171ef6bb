import { parseQuickLoginCredentialMetadata, type QuickLoginCredentialMetadata } from './credential';
import { readPendingRevoke, removeItem, tolerated, writeItem } from './items';
import { authenticatedPost } from './request';

async function revokeDeviceQuickLoginCredential(metadata: QuickLoginCredentialMetadata, accessToken?: string): Promise<void> {
  if (!parseQuickLoginCredentialMetadata(metadata)) throw new Error('Invalid quick-login credential metadata');
  const { credentialId, deviceId } = metadata;
  const { isSuccess } = await authenticatedPost('/api/auth/quick-login/revoke', { credentialId, deviceId }, accessToken);
  if (!isSuccess) throw new Error('Quick-login credential revoke failed');
}

/** Resolves to whether the backend has revoked it. If not, it takes the one place for a revoke that is owed. */
export async function revokeOrQueueDeviceQuickLoginCredential(
  metadata: QuickLoginCredentialMetadata,
  accessToken?: string,
): Promise<boolean> {
  try {
    await revokeDeviceQuickLoginCredential(metadata, accessToken);
  } catch {
    await tolerated(writeItem('pendingRemoteRevoke', JSON.stringify(metadata)));
    return false;
  }
  const owed = await readPendingRevoke();
  if (!owed || owed.credentialId === metadata.credentialId) await tolerated(removeItem('pendingRemoteRevoke'));
  return true;
}

/** Rejects only when it is `strict` and the revoke is still owed afterwards. */
export async function retryPendingQuickLoginCredentialRevoke({ strict = false } = {}): Promise<void> {
  const owed = await readPendingRevoke();
  if (!owed || (await revokeOrQueueDeviceQuickLoginCredential(owed))) return;
  if (strict) throw new Error('Pending quick-login credential revoke failed');
}
