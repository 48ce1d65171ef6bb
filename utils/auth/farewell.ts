import { within } from '@/utils/deadline';
import { getDeviceFingerprint } from '@/utils/device-identity';
import { logoutMember } from '@/utils/member-api';
import { removePushToken } from '@/utils/push-registration';
import { tokenManager } from '@/utils/token-manager';

/** On a filtered network a request may hang for minutes; the member does not wait for that. */
const LONGEST_WAIT_MS = 10_000;

async function giveTokensBack(): Promise<void> {
  const epoch = tokenManager.getMutationEpoch('member');
  await removePushToken();
  // Read only now: the call before may have renewed them. One that cannot be read is none.
  const reads = [tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()];
  const [token, refreshToken] = await Promise.all(reads.map((read) => read.catch(() => null)));
  const deviceId = await getDeviceFingerprint();
  // Once nobody waits any more, the tokens may be those of the next sign-in.
  if (token && tokenManager.isMutationEpoch(epoch, 'member')) await logoutMember(token, deviceId, refreshToken);
}

/** Tells the service that the member signs out, while the tokens still stand. Never rejects. */
export function sayFarewell(): Promise<void> {
  return within(giveTokensBack(), LONGEST_WAIT_MS, undefined);
}
