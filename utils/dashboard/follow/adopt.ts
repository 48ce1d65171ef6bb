import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { readLastTicket } from '@/utils/member-connection/session';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { DashboardContext } from '../context';
import type { DashboardHeld } from '../held';
import { isConnected } from '../state';

/** The snapshot ends with the app's process, and the stored ticket when it was given back. */
async function findNode({ loadedNodeId }: DashboardHeld): Promise<{ nodeId: number | null; source: string }> {
  const exitNodeId = getExitSnapshot()?.nodeId ?? null;
  if (exitNodeId !== null) return { nodeId: exitNodeId, source: 'snapshot' };
  const ticket = await readLastTicket();
  if (ticket) return { nodeId: ticket.nodeId, source: 'ticket' };
  return { nodeId: loadedNodeId, source: loadedNodeId === null ? 'none' : 'profile' };
}

/** Takes over a member's tunnel that the dashboard did not open. Nobody knows when its ticket ends. */
export function adoptTunnels({ store, held, events, rebuild }: DashboardContext): Stop {
  /** The tunnel that is up was opened or adopted here. */
  let isTended = false;
  const isFree = () => !isTended && store.get().isVpnConnected && !rebuild.running();

  async function adoptMemberConnectedSession(): Promise<void> {
    if (!isFree()) return;
    const { nodeId, source } = await findNode(held);
    if (!isFree()) return;
    isTended = true;
    if (nodeId !== null) store.set({ memberConnectedNodeId: nodeId });
    events.announce('adopted', { nodeId });
    logApp('info', '[VPN620] member.adopt', { nodeId, source });
  }

  return stopAll(
    events.on('found', () => void adoptMemberConnectedSession()),
    events.on('opened', () => void (isTended = true)),
    store.watch(isConnected, (isUp) => {
      if (!isUp) isTended = false;
    }),
  );
}
