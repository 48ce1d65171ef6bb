import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { errorMessage } from '@/utils/common/check';
import { wallTimeout, within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { resolveContext, withPlatform, type ConnectionContext } from './device';
import { asDeviceLimitError, isAccountMissingError } from './refusals';

const DISCONNECT_REPORT_WALL_TIMEOUT_MS = 8_000;
const DISCONNECT_REPORT_HEAD_START_MS = 2_000;

const disconnectReportsUnderWay = new Set<Promise<unknown>>();

/** Takes one of the account's places without asking for a ticket. */
export async function reportConnect(userId: number, nodeId: number): Promise<ConnectionContext> {
  try {
    const context = await resolveContext(userId, nodeId);
    const body = withPlatform(context);
    await apiFetch(apiRoutes[ROUTE_KEYS.connectReportRoute], body, { silent: true });
    logApp('log', '设备连接已上报', body);
    return context;
  } catch (error) {
    const deviceLimit = asDeviceLimitError(error);
    if (deviceLimit) throw deviceLimit;
    if (isAccountMissingError(error)) logApp('warn', 'account_missing 偵測到 stale token，交由呼叫端重新匿名登入');
    logApp('error', '设备连接上报失败', error);
    throw error;
  }
}

/**
 * Gives the place back. Never rejects. Nothing may be awaited before the request: it must take
 * the access token at once, since a sign-out goes on to delete it.
 */
export async function reportDisconnect(context: ConnectionContext): Promise<void> {
  const report = apiFetch(apiRoutes[ROUTE_KEYS.disconnectReportRoute], withPlatform(context), { silent: true });
  disconnectReportsUnderWay.add(report);
  try {
    await wallTimeout(report, DISCONNECT_REPORT_WALL_TIMEOUT_MS, 'disconnect-api');
    logApp('log', '设备断开连接已上报', context);
  } catch (error) {
    logApp('warn', '设备断开连接上报失敗或超時（fire-and-forget）', { ...context, error: errorMessage(error) });
  } finally {
    disconnectReportsUnderWay.delete(report);
  }
}

/** A report that the next ticket overtakes frees that ticket's place. One that hangs holds up no connect for long. */
export async function letDisconnectReportsArrive(): Promise<void> {
  if (disconnectReportsUnderWay.size === 0) return;
  await within(Promise.allSettled([...disconnectReportsUnderWay]), DISCONNECT_REPORT_HEAD_START_MS, null);
  disconnectReportsUnderWay.clear();
}
