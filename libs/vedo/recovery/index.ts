import { DNS_FINAL_LEG_TAGS } from '@/settings/engine';
import { captivePortalState } from '@/utils/captive-portal';
import { dnsDeathWatcher, dnsRecoveryArbiter } from '@/utils/dns-death';
import { bindPoolHealthNode } from '@/utils/pool-health';
import { provideDnsDeathWatcher } from '@/utils/preflight-diagnostic';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { StaleTicketContext } from '@/utils/tunnel/engine';
import { probeCompositeHealth } from '../health-probe';
import { resumeConnection } from './captive-resume';
import { passOnLegFailure } from './leg-failure';
import { createRebuilds } from './rebuild';

/**
 * What the session does by itself to keep one connection alive. Only brands without member
 * sign-in name such a connection; for the others the dashboard rebuilds, and none of this loads.
 */
export function beginRecovery(context: StaleTicketContext) {
  const life = new AbortController();
  const connection = { context, replaced: life.signal };
  const { rebuild, forgetFailures } = createRebuilds(connection);
  let dnsFinalLeg: string | null = null;

  async function rotateFinalLeg(): Promise<boolean> {
    const previous = dnsFinalLeg;
    const nextAt = DNS_FINAL_LEG_TAGS.findIndex((tag) => tag === previous) + 1;
    dnsFinalLeg = DNS_FINAL_LEG_TAGS[nextAt] ?? DNS_FINAL_LEG_TAGS[0];
    const isRebuilt = await rebuild('dns_final_leg');
    if (!isRebuilt) dnsFinalLeg = previous;
    return isRebuilt;
  }

  bindPoolHealthNode(context.nodeId);
  dnsRecoveryArbiter.reset({ rotateFinalLeg, reconnect: () => reconnectManager.requestDnsDeathReconnect() });
  dnsDeathWatcher.start({
    probe: probeCompositeHealth,
    canBeJudged: () => reconnectManager.state === 'connected' && !captivePortalState.isGateActive(),
  });
  provideDnsDeathWatcher(dnsDeathWatcher);

  return {
    /** Behind a portal's login page no new ticket can be had. */
    isTicketRefreshHeld: (): boolean => captivePortalState.holdsBack('stale_ticket_refresh'),
    refreshTicket: (): void => void rebuild('stale_ticket'),
    rebuildWithoutEgress: (): Promise<boolean> => rebuild('ge_fallthrough'),
    /** The leg that the tunnel's names take in place of the usual one, which failed. */
    dnsFinalLeg: (): string | null => dnsFinalLeg,
    /** What is built next is for another node. */
    startOver(): void {
      dnsFinalLeg = null;
      forgetFailures('ge_fallthrough');
    },
    resume: (cancelled: () => boolean): Promise<void> => resumeConnection(connection, cancelled),
    receiveMarker: passOnLegFailure,
    end: (): void => life.abort(),
  };
}

export type Recovery = ReturnType<typeof beginRecovery>;
