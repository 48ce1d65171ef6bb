import { captivePortalState } from '@/utils/captive-portal';
import { errorMessage } from '@/utils/common/check';
import { sleepUnlessAborted } from '@/utils/common/deadline';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { createVpnProbeAbortController, getVpnProbeScope } from '@/utils/probes/scope';
import { reconnectManager } from '@/utils/reconnect-manager';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { beginReopen, isTunnelOffLimits, type KeptConnection } from './reopen';

type RebuildKind = 'stale_ticket' | 'ge_fallthrough' | 'dns_final_leg';

const MOST_OF_A_KIND = 3;
const CONTENDED_RETRIES = 3;
const CONTENDED_RETRY_MS = 5_000;

/** In other states the supervisor replaces the tunnel or has given it up; a portal may have ended the connection. */
const isTunnelKept = () =>
  ['connected', 'detecting', 'suspended'].includes(reconnectManager.state) && connectionManager.isConnectionDesired();

/** Whether the tunnel is free after a short wait for a switch, and still the same one. */
async function outwaitSwitch(): Promise<boolean> {
  const { controller, unlink } = createVpnProbeAbortController(getVpnProbeScope());
  for (let retry = 0; retry < CONTENDED_RETRIES && isConnectionSwitchInFlight(); retry += 1) {
    await sleepUnlessAborted(CONTENDED_RETRY_MS, controller.signal);
  }
  unlink();
  return !controller.signal.aborted && !isConnectionSwitchInFlight();
}

/** Replaces the running tunnel of one connection: one rebuild at a time, and only a few for each cause. */
export function createRebuilds(connection: KeptConnection) {
  const counts = new Map<RebuildKind, number>();
  let isRunning = false;

  async function replaceTunnel(kind: RebuildKind): Promise<void> {
    const reopen = beginReopen(connection, {
      name: 'rebuild',
      callerTag: 'rebuild_cancelled_post_open',
      cancelled: () => !isTunnelKept() || isConnectionSwitchInFlight() || captivePortalState.isPausedForPortal(),
      isUnwanted: captivePortalState.isPausedForPortal,
    });
    if (!(await outwaitSwitch())) throw new Error('rebuild gave way to a connection switch');
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
    const { profile } = await reopen.run();
    reconnectManager.updateLastConfig(profile);
  }

  return {
    /** Resolves to whether a new tunnel runs. Never rejects. */
    async rebuild(kind: RebuildKind): Promise<boolean> {
      const isSpent = (counts.get(kind) ?? 0) >= MOST_OF_A_KIND;
      if (isRunning || isSpent || !isTunnelKept() || isTunnelOffLimits()) return false;
      const { nodeId } = connection.context;
      isRunning = true;
      try {
        await replaceTunnel(kind);
        logApp('info', '[VEdo] tunnel rebuilt', { kind, nodeId });
        return true;
      } catch (error) {
        logApp('warn', '[VEdo] tunnel not rebuilt', { kind, nodeId, error: errorMessage(error) });
        return false;
      } finally {
        isRunning = false;
      }
    },

    forgetCount: (kind: RebuildKind): void => void counts.delete(kind),
  };
}
