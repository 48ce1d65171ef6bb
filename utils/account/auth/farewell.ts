import { httpRequest } from '@/platform/http';
import { removePushToken } from '@/utils/account/push-registration';
import { apiHeaders, apiUrl } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { within } from '@/utils/common/deadline';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logoutMember } from '@/utils/member-api';

/** On a filtered network a request may hang for minutes; the member does not wait for that. */
const LONGEST_WAIT_MS = 10_000;

async function logOutMember(isSameSession: () => boolean): Promise<void> {
  // A token that cannot be read is none.
  const reads = [tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()];
  const [token, refreshToken] = await Promise.all(reads.map((read) => read.catch(() => null)));
  const deviceId = await getDeviceFingerprint();
  if (token && isSameSession()) await logoutMember(token, deviceId, refreshToken);
}

async function logOutLegacy(isSameSession: () => boolean): Promise<void> {
  const refreshToken = await tokenManager.getRefreshToken();
  if (!refreshToken || !isSameSession()) return;
  const token = tokenManager.getTokenSync();
  const headers = { 'Content-Type': 'application/json', ...apiHeaders(), ...(token && { Authorization: `Bearer ${token}` }) };
  const request = { method: 'POST', headers, body: JSON.stringify({ refreshToken }) };
  // A token that the backend does not hear of runs out by itself.
  httpRequest(apiUrl(apiRoutes[ROUTE_KEYS.logoutRoute]), request).catch(() => undefined);
}

async function giveTokensBack(): Promise<void> {
  const lane = BRAND_FEATURES.memberAuthEnabled ? 'member' : 'legacy';
  const epoch = tokenManager.getMutationEpoch(lane);
  // Once nobody waits any more, the tokens may be those of the next sign-in.
  const isSameSession = () => tokenManager.isMutationEpoch(epoch, lane);
  await removePushToken();
  // The tokens are read only now: the call before may have renewed them.
  await (lane === 'member' ? logOutMember : logOutLegacy)(isSameSession);
}

/** Tells the service of a sign-out, while the tokens still stand. Never rejects. */
export function sayFarewell(): Promise<void> {
  return within(giveTokensBack(), LONGEST_WAIT_MS, undefined);
}
