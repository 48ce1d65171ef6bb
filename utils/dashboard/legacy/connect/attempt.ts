import { connectionManager, type ConnectTicket } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import type { PreflightDiagnosticResult } from '@/utils/preflight-diagnostic';
import type { PreferredIP } from '@/utils/tunnel/engine';
import type { Fence } from './fence';
import type { Line, Target } from './target';

/** One try to connect to one of the backend's rows. */
export interface Attempt {
  readonly fence: Fence;
  readonly target: Target;
  readonly preferredIps: PreferredIP[];
  /** How the network stood before the tunnel. */
  readonly preflightPrePromise: Promise<PreflightDiagnosticResult | null>;
  /** The fallback moves it to the pool. */
  line: Line;
  /** 0 when nobody knows it; a new anonymous account brings a new one. */
  userId: number;
  ticket: ConnectTicket | null;
}

/** The fence of the connect whose ticket has the device counted as connected. A stopped one may end after the next. */
let presenceReportedBy: Fence | null = null;

/** From here on the backend counts the device as connected to the line. The heartbeat waits for the open. */
export function issueTicket(attempt: Attempt): Promise<ConnectTicket> {
  const { fence, userId, line } = attempt;
  async function issue(): Promise<ConnectTicket> {
    const asking = connectionManager.issueConnectTicket(userId, line.nodeId, { startHeartbeat: false });
    attempt.ticket = await asking.catch((error: unknown) => {
      // Whatever the last answer, one before it may have been lost, and the place given.
      void connectionManager.withdrawIssuedTicket(userId, line.nodeId);
      throw error;
    });
    presenceReportedBy = fence;
    return attempt.ticket;
  }
  return fence.whileWanted(issue());
}

/** Never rejects: a place that is not given back lapses by itself. */
export async function withdrawPresence(fence: Fence, failureLabel = '設備在線狀態斷開失敗'): Promise<void> {
  if (presenceReportedBy !== fence) return;
  presenceReportedBy = null;
  await connectionManager.disconnect().catch((error: unknown) => logApp('warn', failureLabel, error));
}
