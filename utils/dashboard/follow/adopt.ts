import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { readLastTicket } from '@/utils/member-connection/session';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { DashboardContext } from '../context';
import { onTunnelLeftBehind, takeCharge } from '../screens';

/** The snapshot ends with the app's process; the last ticket is stored. */
async function findNode(): Promise<{ nodeId: number | null; source: string }> {
  const exitNodeId = getExitSnapshot()?.nodeId ?? null;
  if (exitNodeId !== null) return { nodeId: exitNodeId, source: 'snapshot' };
  const ticket = await readLastTicket();
  return ticket ? { nodeId: ticket.nodeId, source: 'ticket' } : { nodeId: null, source: 'none' };
}

/** Takes over a member's tunnel that this screen did not open. Nobody knows when its ticket ends. */
export function createAdoption({ store, held, events, rebuild, isMemberLane }: DashboardContext) {
  /** This screen has opened or adopted the tunnel that is up. */
  let isKnown = false;
  const forget = (): void => void (isKnown = false);
  const isFree = () => held.isMounted && store.get().isVpnConnected && !store.get().isVpnBusy && !rebuild.running();

  async function adoptMemberConnectedSession(): Promise<void> {
    if (!isMemberLane || !isFree()) return;
    takeCharge(held);
    events.announce('found');
    if (isKnown) return;
    const { nodeId, source } = await findNode();
    if (isKnown || !isFree()) return;
    isKnown = true;
    if (nodeId !== null) store.set({ memberConnectedNodeId: nodeId });
    events.announce('adopted', { nodeId });
    logApp('info', '[VPN620] member.adopt', { nodeId, source });
  }

  const start = (): Stop =>
    stopAll(
      events.on('opened', () => void (isKnown = true)),
      events.on('closed', forget),
      events.on('lost', forget),
      onTunnelLeftBehind(forget),
      forget,
    );

  return { adoptMemberConnectedSession, start };
}
