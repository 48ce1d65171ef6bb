import { currentAppState } from '@/platform/app-state';
import { captivePortalState } from '@/utils/captive-portal';
import { errorMessage } from '@/utils/common/check';
import { sleepUnlessAborted } from '@/utils/common/deadline';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { createVpnProbeAbortController, getVpnProbeScope } from '@/utils/probes/scope';
import { reconnectManager } from '@/utils/reconnect-manager';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { withTimerWindow } from '@/utils/tunnel/timer-window';
import { beginReopen, isTunnelOffLimits, type KeptConnection } from './reopen';

type RebuildKind = 'stale_ticket' | 'ge_fallthrough' | 'dns_final_leg';

/** After a failure; each further one doubles it. */
const RETRY_AFTER_MS = 5_000;
const LONGEST_RETRY_MS = 60_000;
/** Each try wakes the phone. */
const LONGEST_RETRY_IN_POCKET_MS = 300_000;
const CONTENDED_RETRIES = 3;
const CONTENDED_RETRY_MS = 5_000;
/** Enough for every wait of a rebuild: most tickets run out while the phone is in a pocket, where timers stand still. */
const TIMER_WINDOW_MS = 120_000;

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

/** Replaces the running tunnel of one connection: one rebuild at a time, and failures of a kind ever further apart. */
export function createRebuilds(connection: KeptConnection) {
  const failures = new Map<RebuildKind, { inARow: number; at: number }>();
  let isRunning = false;

  function isTooSoon(kind: RebuildKind): boolean {
    const { inARow, at } = failures.get(kind) ?? { inARow: 0, at: -Infinity };
    const sinceMs = Date.now() - at;
    const longestMs = currentAppState() === 'active' ? LONGEST_RETRY_MS : LONGEST_RETRY_IN_POCKET_MS;
    return sinceMs >= 0 && sinceMs < Math.min(RETRY_AFTER_MS * 2 ** (inARow - 1), longestMs);
  }

  async function replaceTunnel(kind: RebuildKind): Promise<void> {
    const reopen = beginReopen(connection, {
      name: 'rebuild',
      callerTag: 'rebuild_cancelled_post_open',
      cancelled: () => !isTunnelKept() || isConnectionSwitchInFlight() || captivePortalState.isPausedForPortal(),
      isUnwanted: captivePortalState.isPausedForPortal,
    });
    if (!(await outwaitSwitch())) throw new Error('rebuild gave way to a connection switch');
    const inARow = (failures.get(kind)?.inARow ?? 0) + 1;
    const { profile, expiresAt } = await reopen.run().catch((error: unknown) => {
      failures.set(kind, { inARow, at: Date.now() });
      // Dead names lead to a reconnect anyhow.
      if (reopen.hasLoaded() && kind !== 'dns_final_leg') reconnectManager.checkTunnel();
      throw error;
    });
    failures.delete(kind);
    reconnectManager.updateLastConfig(profile, expiresAt);
  }

  return {
    /** Resolves to whether a new tunnel runs. Never rejects. */
    async rebuild(kind: RebuildKind): Promise<boolean> {
      if (isRunning || isTooSoon(kind) || !isTunnelKept() || isTunnelOffLimits()) return false;
      const { nodeId } = connection.context;
      isRunning = true;
      try {
        await withTimerWindow(`rebuild_${kind}`, TIMER_WINDOW_MS, () => replaceTunnel(kind));
        logApp('info', '[VEdo] tunnel rebuilt', { kind, nodeId });
        return true;
      } catch (error) {
        logApp('warn', '[VEdo] tunnel not rebuilt', { kind, nodeId, error: errorMessage(error) });
        return false;
      } finally {
        isRunning = false;
      }
    },

    forgetFailures: (kind: RebuildKind): void => void failures.delete(kind),
  };
}
