import { connectionManager } from '@/utils/connection-manager';
import { isIsolatedTestInFlight } from '@/utils/diagnostics/isolated-test';
import { reconnectManager } from '@/utils/reconnect-manager';
import { vedo, type StaleTicketContext } from '@/utils/tunnel/engine';
import { claimTunnel, hasTerminalCloseSinceLastOpen, reapStoppedTunnel } from '@/utils/tunnel/tunnel-op';

/** The connection that the session was told to keep alive. */
export interface KeptConnection {
  context: StaleTicketContext;
  /** Aborts when another takes its place. */
  replaced: AbortSignal;
}

interface Errand {
  /** Leads the error of an errand that was called off. */
  name: string;
  /** Tags the close that takes its tunnel down again. */
  callerTag: string;
  /** Asked between the steps, up to the open. */
  cancelled(): boolean;
  /** Asked after the open: the tunnel must then go down again. */
  isUnwanted?(): boolean;
}

/** The user has stopped the tunnel, or the protocol test has it. */
export const isTunnelOffLimits = (): boolean => hasTerminalCloseSinceLastOpen() || isIsolatedTestInFlight();

/**
 * Opens the kept connection anew with a fresh ticket, beside the tunnel-op lock. A stop may come at any
 * wait, and is never undone: the errand then rejects, with its tunnel down and its ticket taken back.
 */
export function beginReopen({ context, replaced }: KeptConnection, errand: Errand) {
  const { userId, nodeId, nodeName, ...buildParams } = context;
  const claim = claimTunnel();
  // A switch of nodes is no terminal close, but it stops the supervisor.
  const isEnded = () =>
    claim.isStopped() || claim.isSuperseded() || replaced.aborted || reconnectManager.state === 'idle';
  const lastTicket = () => connectionManager.getLastIssuedTicketSnapshot().issueSeq;
  let ownTicket = lastTicket();
  let hasLoaded = false;
  const aborted = (step: string) => new Error(`${errand.name} aborted before ${step}`);

  function before(step: string): void {
    if (isEnded() || errand.cancelled()) throw aborted(step);
  }

  async function openAnew() {
    before('ticket');
    const unrecorded = { startHeartbeat: false, recordConnection: false };
    const { profileSession, expiresAt } = await connectionManager.issueConnectTicket(userId, nodeId, unrecorded);
    ownTicket = lastTicket();
    before('build');
    const profile = await vedo().buildNodeProfile({ ...buildParams, token: profileSession.token });
    before('setProfile');
    claim.markNativeEntered();
    hasLoaded = true;
    await vedo().setProfile(profile, { nodeName });
    before('open');
    await vedo().open();
    return { profile, expiresAt, buildParams };
  }

  const reap = () => reapStoppedTunnel(claim, errand.callerTag);

  /** Once the tunnel is up, call it after every further wait. */
  async function keepOrReap(step: string): Promise<void> {
    if (!isEnded() && !errand.isUnwanted?.()) return;
    await reap();
    throw aborted(step);
  }

  return {
    keepOrReap,
    /** Takes the tunnel down, unless a newer open has it. Never rejects. */
    reap,
    /** Whether a newer open has the tunnel, and with it the presence. */
    isSuperseded: claim.isSuperseded,
    /** Whether the engine has begun to load: a failure since then may have cost the running tunnel. */
    hasLoaded: (): boolean => hasLoaded,

    async run() {
      try {
        const reopened = await openAnew();
        await keepOrReap('commit');
        return reopened;
      } catch (error) {
        // The backend lists a device from its ticket on. With a connection recorded, this leaves it listed.
        // The place is that of the newest ticket, which may be another errand's by now.
        if (lastTicket() === ownTicket) await connectionManager.withdrawIssuedTicket(userId, nodeId);
        throw error;
      }
    },
  };
}
