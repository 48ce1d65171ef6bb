import { BRAND_FEATURES } from '@/utils/brand';
import { tokenManager } from '@/utils/token-manager';

/**
 * The session that the last run of the app left behind. Empty when there is none to restore, or
 * when a sign-in or a sign-out overtook the reading. Nothing is asked of the service.
 */
export async function readStoredSession(): Promise<{ token?: string | null }> {
  if (!BRAND_FEATURES.memberAuthEnabled) return {};
  const reading = tokenManager.getMemberToken();
  // Drops what is left of an account from before the member service. The store works in order, so the read is first.
  void tokenManager.clearToken();
  const epoch = tokenManager.getMutationEpoch('member');
  const token = await reading;
  return tokenManager.isMutationEpoch(epoch, 'member') ? { token } : {};
}
