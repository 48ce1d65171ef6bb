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

async function logOutMember(): Promise<void> {
  // A token that cannot be read is none.
  const reads = [tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()];
  const [token, refreshToken] = await Promise.all(reads.map((read) => read.catch(() => null)));
  const deviceId = await getDeviceFingerprint();
  if (token) await logoutMember(token, deviceId, refreshToken);
}

async function logOutLegacy(): Promise<void> {
  const token = tokenManager.getTokenSync();
  const refreshToken = await tokenManager.getRefreshToken();
  if (!refreshToken) return;
  const headers = { 'Content-Type': 'application/json', ...apiHeaders(), ...(token && { Authorization: `Bearer ${token}` }) };
  const request = { method: 'POST', headers, body: JSON.stringify({ refreshToken }) };
  // A token that the backend does not hear of runs out by itself.
  httpRequest(apiUrl(apiRoutes[ROUTE_KEYS.logoutRoute]), request).catch(() => undefined);
}

/** Tells the service of a sign-out, while the tokens still stand. Never rejects. */
export async function sayFarewell({ keepsRefreshToken }: { keepsRefreshToken: boolean }): Promise<void> {
  const until = Date.now() + LONGEST_WAIT_MS;
  await within(removePushToken(), LONGEST_WAIT_MS, undefined);
  if (keepsRefreshToken) return;
  // The tokens are read only now, as the call before may have renewed them. The store works in order, so
  // the logout has them even when no time is left to wait for it and they are deleted next.
  const logout = BRAND_FEATURES.memberAuthEnabled ? logOutMember() : logOutLegacy();
  await within(logout, Math.max(0, until - Date.now()), undefined);
}
