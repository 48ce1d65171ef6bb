import { errorMessage } from '@/utils/common/check';
import {
  connectionManager,
  isQuotaExhaustedBusinessError,
  isTicketRefused,
  quotaExhaustedUserMessage,
} from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { configContainsProfileToken, replaceProfileToken } from '@/utils/tunnel/profile-token';
import { profileSessionLeftMs } from '../kept';
import type { Run } from '../run';

/** With more than this left, the old ticket does for another try when no new one can be had. */
const USABLE_TICKET_MS = 120_000;

/** The connection is recorded only once its tunnel has been proven. */
export function issueTicket(run: Run, nodeId: number) {
  const { userId } = run.supervision.kept;
  return run.wait(
    connectionManager.issueConnectTicket(userId, nodeId, { startHeartbeat: false, recordConnection: false }),
  );
}

function giveUpForQuota({ supervision }: Run, error: unknown): void {
  const message = quotaExhaustedUserMessage(error);
  supervision.episode.tally.spendAttempts();
  logApp('warn', '[ReconnectManager] I4-a 偵測到 quota 用罄 terminal 業務錯誤,停止 auto-reconnect churn,交由 UI 提示', {
    expiresAt: supervision.kept.profileSessionExpiresAt,
    message,
  });
  supervision.tell((to) => to.onQuotaExhausted?.(message));
}

/** Puts a new ticket into the kept profile, when that carries one. */
export async function refreshQuickProfileSessionIfNeeded(run: Run): Promise<void> {
  const { kept } = run.supervision;
  const { userId, nodeId } = kept;
  const carriesTicket = configContainsProfileToken(kept.config);
  // Only a ticket gets the device its place back, once that was given up for a login page.
  if (!carriesTicket && connectionManager.isConnectionDesired()) return;
  if (!userId || !nodeId) throw new Error('缺少使用者或節點資訊，無法刷新 VPN profile session');
  try {
    const { profileSession, expiresAt } = await issueTicket(run, nodeId);
    const config = carriesTicket ? replaceProfileToken(kept.config, profileSession.token) : kept.config;
    run.supervision.changeKept({ config, profileSessionExpiresAt: expiresAt });
    logApp('info', '[ReconnectManager] 快速重連已刷新 profile session', { nodeId, expiresAt });
  } catch (error) {
    run.fence();
    if (isQuotaExhaustedBusinessError(error)) {
      giveUpForQuota(run, error);
      throw error;
    }
    // Once the connection has been given up, as for a login page, the old ticket has no place any more.
    const isUsable = connectionManager.isConnectionDesired() && (profileSessionLeftMs(kept) ?? 0) > USABLE_TICKET_MS;
    if (!isTicketRefused(error)) run.outage = error;
    if (!isUsable) throw error;
    logApp('warn', '[ReconnectManager] profile session 刷新失敗，舊 ticket 尚未過期，暫時沿用 quick reconnect', {
      expiresAt: kept.profileSessionExpiresAt,
      error: errorMessage(error),
    });
  }
}
