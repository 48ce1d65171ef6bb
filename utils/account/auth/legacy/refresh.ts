import { devConsole } from '@/platform/console';
import { registerPushToken } from '@/utils/account/push-registration';
import { syncProtectedBiometricRefreshToken } from '@/utils/account/quick-login';
import type { ApiError } from '@/utils/api-interceptor';
import { errorMessage } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import {
  requestTokenRefresh,
  withRefreshInFlightCoordination,
  type RefreshFlightResult,
  type TokenPair,
} from '@/utils/token-refresh';
import { buildSession, isAllowed } from '../auth-session';
import type { SessionStore } from '../session-store';

type SessionRefreshOutcome = 'restored' | 'aborted' | 'invalid' | 'retryable';

/** Whether the backend's own word ends a quick sign-in for good. After a bare status the user may try it again. */
export function isFinalRefreshFailure({ code }: ApiError): boolean {
  return code === 401 || code === 403;
}

async function ask(): Promise<RefreshFlightResult> {
  try {
    const result = await requestTokenRefresh({ revocationSource: 'auth_context_restore', mayKeepRefreshToken: true });
    const line = result.outcome === 'invalid' ? '[Auth] refresh token 已失效:' : '[Auth] refresh token 暫時不可用:';
    if (result.rejection) devConsole.warn(line, result.rejection.msg);
    return result;
  } catch (error) {
    devConsole.warn('[Auth] refresh token 恢復登入暫時失敗:', errorMessage(error));
    return { outcome: 'retryable' };
  }
}

/** Shows a pair that has been stored already. Resolves when the quick sign-in has it too; never rejects. */
export async function applyRenewedTokens(store: SessionStore, { token, refreshToken }: TokenPair): Promise<void> {
  // The news may come after a sign-out, and must not bring the session back.
  if (tokenManager.getTokenSync() !== token) return;
  const session = buildSession(token, refreshToken);
  store.change({ session });
  await syncProtectedBiometricRefreshToken(refreshToken, session.isAnonymous);
}

/** Renews the session with its refresh token. Rejects when it shared the refresh of another caller, and that one failed. */
export async function refreshSession(store: SessionStore): Promise<SessionRefreshOutcome> {
  const session = store.current;
  if (session.isOver) return 'aborted';
  const result = await withRefreshInFlightCoordination('auth_context_restore', ask);
  // A late failure is about the old session: it must neither end the next one nor arm a retry.
  if (session.isOver) return 'aborted';
  if (result.outcome !== 'refreshed') return result.outcome === 'missing' ? 'invalid' : result.outcome;
  const renewed = buildSession(result.token, result.refreshToken);
  if (!isAllowed(renewed)) return 'invalid';
  await applyRenewedTokens(store, result);
  devConsole.log('[Auth] 使用 refresh token 恢復登入成功');
  if (!renewed.isAnonymous) void registerPushToken();
  return 'restored';
}
