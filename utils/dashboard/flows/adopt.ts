/*
 * Marks a running tunnel as adopted, fills in its node from the exit snapshot when there is one,
 * and arms the reconnect for it.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { logApp } from '@/utils/logger';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { Flow } from '../context';

/** Takes over a tunnel that was up before this screen. */
export const adoptFlow: Flow<'adoptMemberConnectedSession'> = ({ store, held, actions }) => ({
  adoptMemberConnectedSession() {
    if (!BRAND_FEATURES.memberAuthEnabled || !held.isMounted) return;
    const { isVpnBusy, memberConnectedNodeId } = store.get();
    if (isVpnBusy || held.switchLatch) return;
    // Runs before the adopted check, so a repeated call still installs the handlers, while the
    // event and the reconnect below are left to the first one.
    actions.installMemberHandlers();
    if (memberConnectedNodeId !== null || held.memberAdopted) return;
    held.memberAdopted = true;
    const nodeId = getExitSnapshot()?.nodeId ?? null;
    if (nodeId !== null) store.set({ memberConnectedNodeId: nodeId });
    actions.noteMemberRtEvent('connected', { nodeId });
    actions.armMemberReconnect();
    logApp('info', '[VPN620] member.adopt', { nodeId, source: nodeId === null ? 'none' : 'snapshot' });
  },
});
