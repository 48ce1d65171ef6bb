import { devConsole } from '@/platform/console';
import { errorMessage } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { readUnreadNotice, tellOfSignOut } from './sign-out-notice';

interface ForcedSignOutOptions {
  title?: string;
  message?: string;
  sessionEndReason?: string;
}

let running: Promise<void> | null = null;
let memberIsLeaving = false;

/** Runs a sign-out that the member asked for. A revocation that comes meanwhile is its echo and only logged. */
export async function duringOwnSignOut<T>(signOut: () => Promise<T>): Promise<T> {
  memberIsLeaving = true;
  try {
    return await signOut();
  } finally {
    memberIsLeaving = false;
  }
}

export const isOwnSignOutRunning = (): boolean => memberIsLeaving;

/**
 * Ends the session after the backend has revoked this device. Only the backend's own word about the session that stands
 * is a reason: after a late reply, a notification or a bare status, ask the backend.
 *
 * Signals that come while the alert is up join it, so the member reads one alert. Resolves when it has been closed, and
 * never rejects.
 */
export function handleDeviceSessionRevoked(source: string, options: ForcedSignOutOptions = {}): Promise<void> {
  running ??= signOut(source, options).finally(() => {
    running = null;
  });
  return running;
}

/** For a new screen: tells of a sign-out that came while there was none, be it in an earlier process. */
export async function repeatSignOutNotice(): Promise<void> {
  const notice = await readUnreadNotice();
  // A sign-out that is running tells of itself.
  if (notice && !running) await tellOfSignOut(notice);
}

/** Ends a session whose tokens cannot be renewed any more. Never rejects. */
export async function endUnrenewableSession(): Promise<void> {
  // A revoked device is being signed out already, with its own alert.
  if (running) return;
  await tokenManager.clearTokenAndNotify().catch((error: unknown) => devConsole.error('清除 token 失败:', error));
}

/** A session whose token cannot be read may stand, and the backend has just said that it must not. */
async function mayHaveSession(): Promise<boolean> {
  const reads = [tokenManager.initialize().then(() => tokenManager.getToken()), tokenManager.getMemberToken()];
  const tokens = await Promise.all(reads.map((read) => read.catch(() => 'unreadable')));
  return tokens.some(Boolean);
}

async function signOut(source: string, { title, message, sessionEndReason }: ForcedSignOutOptions): Promise<void> {
  if (!(await mayHaveSession())) {
    logApp('info', '[SessionRevoked] 收到撤銷訊號但本機無 session，略過', { source });
    return;
  }
  if (memberIsLeaving) {
    logApp('info', '[SessionRevoked] 正在主動登出，略過撤銷訊號', { source });
    return;
  }
  logApp('warn', '[SessionRevoked] 帳號已失效，強制登出', { source });
  try {
    await tokenManager.clearTokenAndNotify(sessionEndReason);
  } catch (error) {
    logApp('error', '[SessionRevoked] 清除 token 失敗', { source, errorMessage: errorMessage(error) });
  }
  try {
    await tellOfSignOut({
      title: title?.trim() || '登录已失效',
      message: message?.trim() || '账号已失效，请重新登录',
    });
  } catch (error) {
    logApp('warn', '[SessionRevoked] alert not shown', { source, errorMessage: errorMessage(error) });
  }
}
