import { userInfoManager } from '@/utils/account/user-info';
import { isTicketDenyError, type TicketDenyError } from '@/utils/backend/message';
import { BRAND_FEATURES, brandDisplayName } from '@/utils/brand';
import { DeviceLimitError } from '@/utils/connection-manager';
import { clearDeviceFingerprint } from '@/utils/credentials/device-identity';
import { getUserIdFromToken } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { isAccountMissingError } from '@/utils/nodes/rows';
import { showBrandedAlert } from '@/utils/notices/prompt';
import { showToast as showGlobalToast } from '@/utils/notices/toast';
import type { DashboardContext } from '../../context';
import type { Attempt } from './attempt';
import { ConnectStopped } from './fence';
import { loadProfile } from './profile';

const ACCOUNT_GONE_TEXT = '账号已失效，请重新登录';

/** 0 when neither the token nor the stored profile names the user. */
export const userIdOf = async (token: string): Promise<number> =>
  getUserIdFromToken(token) || (await userInfoManager.getUserId()) || 0;

function showDenial({ denyReason, httpStatus, serverMsg, aclSnapshot, message }: TicketDenyError): Promise<void> {
  logApp('warn', '[TicketDeny] surface denyReason to user', { denyReason, httpStatus, serverMsg, aclSnapshot });
  return showBrandedAlert({ title: '連線被拒絕', message, iconName: 'shield' });
}

async function endLostAccount({ inputs }: DashboardContext): Promise<never> {
  logApp('warn', `account_missing 偵測到，${brandDisplayName()}不建立匿名 session，要求重新登入`);
  await inputs.get().signOut();
  // The sign-out leads away from the dashboard, and from its own toasts.
  showGlobalToast(ACCOUNT_GONE_TEXT, 'error');
  throw new Error(ACCOUNT_GONE_TEXT);
}

async function retryWithAnonymousSession(context: DashboardContext, attempt: Attempt, resetFingerprint: boolean) {
  const { whileWanted } = attempt.fence;
  if (resetFingerprint) await whileWanted(clearDeviceFingerprint());
  await whileWanted(context.inputs.get().signInAnonymous());
  const token = await whileWanted(tokenManager.getToken());
  if (!token) throw new Error('重新匿名註冊後仍無法取得 token');
  attempt.userId = await whileWanted(userIdOf(token));
  if (attempt.userId === 0) throw new Error('重新匿名註冊後仍無法取得 userId');
  const profile = await loadProfile(context, attempt);
  logApp('info', '重新匿名註冊後已刷新 VPN profile session', { userId: attempt.userId, resetFingerprint });
  return profile;
}

async function registerAnew(context: DashboardContext, attempt: Attempt): Promise<string> {
  logApp('warn', 'account_missing 偵測到，觸發重新匿名註冊');
  try {
    return await retryWithAnonymousSession(context, attempt, false);
  } catch (error) {
    if (!isAccountMissingError(error)) throw error;
    logApp('warn', '重新匿名後仍 account_missing，清除裝置指紋後再試一次');
    return retryWithAnonymousSession(context, attempt, true);
  }
}

function passOn(label: string, error: unknown): never {
  if (!(error instanceof ConnectStopped)) logApp('error', label, error);
  throw error;
}

/** The profile that the engine now holds; null when the backend refused the ticket and the user has been shown why. */
export async function loadProfileUnlessRefused(context: DashboardContext, attempt: Attempt): Promise<string | null> {
  try {
    return await loadProfile(context, attempt);
  } catch (error) {
    if (error instanceof DeviceLimitError) {
      const { maxDevices, activeDevices } = error;
      context.store.set({ maxDevices, activeDevices, kickModalVisible: true });
      return null;
    }
    if (isTicketDenyError(error)) {
      await showDenial(error);
      return null;
    }
    if (!isAccountMissingError(error)) return passOn('VPN profile session 建立失敗', error);
    if (!BRAND_FEATURES.enableFreeTrial) return endLostAccount(context);
    return registerAnew(context, attempt).catch((failure: unknown) => passOn('重新匿名註冊失敗', failure));
  }
}
