import { appInfo } from '@/platform/app-info';
import { devConsole } from '@/platform/console';
import { keyValue } from '@/platform/key-value';
import { push, type SeenPushToken } from '@/platform/push';
import { PUSH_PROJECT_ID } from '@/settings/push';
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { sha256Hex } from '@/utils/common/hash';
import { logApp } from '@/utils/logger';
import { registerMemberPushToken, removeMemberPushToken } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

/** The hash of the device's own token for which the signed-in account is registered. */
const FOLLOWED_TOKEN_KEY = 'push_token_followed';

/** Tells the backend where this device is reached. Resolves to whether it took the token. */
async function register(pushToken: string, reason: 'register' | 'token_rotation'): Promise<boolean> {
  if (!BRAND_FEATURES.memberAuthEnabled) {
    const body = { pushToken, deviceId: appInfo.deviceName() || 'unknown', platform: 'android' };
    await apiFetch(apiRoutes[ROUTE_KEYS.pushTokenRoute], body);
    return true;
  }
  logApp('info', '[VPN-285.push.register] fire', { reason });
  const { ok, httpStatus } = await callWithMemberAuth((token) => registerMemberPushToken(token, pushToken, 'android'));
  logApp('info', '[VPN-285.push.register] land', { ok, http: httpStatus, rateLimited: httpStatus === 429 });
  return ok;
}

async function remove(): Promise<boolean> {
  if (!BRAND_FEATURES.memberAuthEnabled) {
    await apiFetch(apiRoutes[ROUTE_KEYS.pushTokenRoute], undefined, { method: 'DELETE' });
    return true;
  }
  const { ok, httpStatus } = await callWithMemberAuth(removeMemberPushToken);
  logApp('info', '[VPN-285.push.remove] land', { ok, http: httpStatus });
  return ok;
}

/** Resolves to the token that the backend now knows, or to null. Never rejects. */
export async function registerPushToken({ requestPermission = false } = {}): Promise<string | null> {
  const skip = (reason: string): null => {
    devConsole.log(`[Notifications] ${reason}`);
    return null;
  };
  try {
    if (!push) return null;
    // A new sign-in may be another account's, which the backend cannot reach here yet.
    await keyValue.remove(FOLLOWED_TOKEN_KEY);
    if (!(await push.hasPermission())) {
      if (!requestPermission) return skip('Permission not granted; skip passive registration');
      if (!(await push.requestPermission())) return skip('Permission denied');
    }
    if (!PUSH_PROJECT_ID) return skip('No project id found');
    const token = await push.projectToken(PUSH_PROJECT_ID);
    if (!(await register(token, 'register'))) return null;
    devConsole.log('[Notifications] Push token registered');
    return token;
  } catch (error) {
    devConsole.warn('[Notifications] Registration failed:', error);
    return null;
  }
}

/** Call it while the session still has its tokens. Never rejects. */
export async function removePushToken(): Promise<void> {
  try {
    if (await remove()) devConsole.log('[Notifications] Push token removed');
  } catch (error) {
    devConsole.error('[Notifications] Remove failed:', error);
  }
}

/** A notification that arrives while the app is open shows as a silent banner. */
export function showPushInForeground(): void {
  push?.showInForeground();
}

async function followToken({ deviceToken, askProjectToken }: SeenPushToken): Promise<void> {
  const hash = sha256Hex(deviceToken);
  try {
    // The phone tells of its token at every start.
    if ((await keyValue.get(FOLLOWED_TOKEN_KEY)) === hash) return;
    if (await register(await askProjectToken(), 'token_rotation')) await keyValue.set(FOLLOWED_TOKEN_KEY, hash);
  } catch (error) {
    devConsole.error('[Notifications] Token refresh failed:', error);
  }
}

/** Keeps the backend's token right when the device's changes. Returns the function that stops it. */
export function setupTokenRefreshListener(): () => void {
  if (!push || !PUSH_PROJECT_ID) return () => undefined;
  return push.onTokenRotated(PUSH_PROJECT_ID, (seen) => void followToken(seen));
}
