import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { DashboardContext } from '../context';
import { takeCharge } from '../screens';

/** Takes over a member's tunnel that was up before this screen. */
export function createAdoption({ store, held, events, rebuild, isMemberLane }: DashboardContext) {
  let memberAdopted = false;

  return {
    adoptMemberConnectedSession(): void {
      const { isVpnBusy, memberConnectedNodeId } = store.get();
      if (!isMemberLane || !held.isMounted || isVpnBusy || rebuild.running()) return;
      takeCharge(held);
      events.announce('found');
      if (memberConnectedNodeId !== null || memberAdopted) return;
      memberAdopted = true;
      const nodeId = getExitSnapshot()?.nodeId ?? null;
      if (nodeId !== null) store.set({ memberConnectedNodeId: nodeId });
      events.announce('adopted', { nodeId });
      logApp('info', '[VPN620] member.adopt', { nodeId, source: nodeId === null ? 'none' : 'snapshot' });
    },

    start: (): Stop => events.on('closed', () => void (memberAdopted = false)),
  };
}
