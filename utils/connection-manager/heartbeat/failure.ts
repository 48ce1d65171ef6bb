import { ApiError } from '@/utils/api-interceptor';
import { displayBoText } from '@/utils/backend/message';
import { handleDeviceSessionRevoked, legacyAccountTerminatedCode } from '@/utils/credentials/device-session';
import { logApp } from '@/utils/logger';
import { businessRefusalText } from '../refusals';

const BENIGN_HEARTBEAT_ERROR_PATTERN = /(?:連接|连接)\s*不存在|connection\s+(?:does\s+not\s+exist|not\s+found)/i;

/** The backend has forgotten the connection, as it does after a long sleep of the phone. */
function isBenignHeartbeatBusinessError(error: unknown): boolean {
  return BENIGN_HEARTBEAT_ERROR_PATTERN.test(businessRefusalText(error) ?? '');
}

export function logHeartbeatFailure(error: unknown, failureCount: number): void {
  const line = `心跳發送異常 (失敗次數: ${failureCount})`;
  if (error instanceof Error && isBenignHeartbeatBusinessError(error)) {
    const { name, message, stack } = error;
    logApp('warn', line, { name, message, stack, benign_class: 'connection_not_found' });
  } else {
    logApp('error', line, error);
  }
}

/** Starts the sign-out when the failure says that the account is gone; false for any other failure. */
export function signOutIfTerminated(error: unknown): boolean {
  if (!(error instanceof ApiError)) return false;
  const code = legacyAccountTerminatedCode(error.data);
  if (!code) return false;
  const message = displayBoText(error.msg ?? '', 'heartbeat_account_terminated');
  void handleDeviceSessionRevoked(`heartbeat_${code.toLowerCase()}`, { title: '登入已失效', message });
  return true;
}
