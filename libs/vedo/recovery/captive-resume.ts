import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { reconnectManager } from '@/utils/reconnect-manager';
import { beginReopen, isTunnelOffLimits, type KeptConnection } from './reopen';

/** The tunnel is up by then, and worth more than its bookkeeping. */
function noteFailure(step: string, error: unknown): void {
  logApp('warn', `[VEdo] captive resume: ${step} failed`, { error: errorMessage(error) });
}

/** Brings back a connection that was closed, and withdrawn, for a network's login page. */
export async function resumeConnection(connection: KeptConnection, cancelled: () => boolean): Promise<void> {
  if (isTunnelOffLimits()) throw new Error('captive resume aborted before ticket');
  const errand = { name: 'captive resume', callerTag: 'captive_resume_cancelled_post_open', cancelled };
  const reopen = beginReopen(connection, errand);
  const { profile, expiresAt, buildParams } = await reopen.run().catch(async (error: unknown) => {
    // The engine may have come up all the same, and would keep the login page out of reach.
    if (reopen.hasLoaded()) await reopen.reap();
    throw error;
  });

  const { userId, nodeId } = connection.context;
  await connectionManager
    .adoptIssuedConnection(userId, nodeId, { startHeartbeat: true })
    .catch((error: unknown) => noteFailure('adoption', error));
  try {
    await reopen.keepOrReap('commit');
  } catch (error) {
    if (!reopen.isSuperseded()) await connectionManager.disconnect();
    throw error;
  }

  try {
    reconnectManager.commitCaptiveResume({ config: profile, profileSessionExpiresAt: expiresAt, buildParams });
  } catch (error) {
    noteFailure('commit', error);
  }
}
