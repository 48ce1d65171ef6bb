import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import type { ReconnectResult } from '../kept';
import type { Run } from '../run';
import type { Supervision } from '../supervision';

function keepResult(supervision: Supervision, result: ReconnectResult): void {
  const { kept } = supervision;
  const { nodeId, nodeName, buildParams } = result;
  // The engine's own rebuilds would go back to the node that has just been left.
  if (nodeId !== kept.nodeId) vedo().setStaleTicketContext({ userId: kept.userId, nodeId, nodeName, ...buildParams });
  supervision.keepTunnel({ ...result, buildParams: kept.connectionMode === 'vless_merged' ? null : buildParams });
}

/** Records the proven tunnel as the connection, and makes it the kept one. */
export async function adoptReconnectedTunnel(run: Run): Promise<void> {
  const { supervision } = run;
  const { kept, unproven } = supervision;
  const { nodeId } = unproven ?? kept;
  if (!kept.userId || !nodeId) throw new Error('重連後缺少使用者或節點資訊，拒絕標記 connected');
  await run.finish(connectionManager.adoptIssuedConnection(kept.userId, nodeId, { startHeartbeat: false }));
  if (unproven) keepResult(supervision, unproven);
}

/** For a tunnel that works although its connection was given up, as for a login page: its device has no place any more. */
export async function reportFoundTunnel({ supervision: { kept, unproven } }: Run): Promise<void> {
  try {
    await connectionManager.connect(kept.userId, (unproven ?? kept).nodeId, { startHeartbeat: false });
  } catch (error) {
    // The next check reports it again.
    logApp('warn', '[ReconnectManager] found tunnel not reported', { error: errorMessage(error) });
  }
}
