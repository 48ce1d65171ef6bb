import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import {
  clearMemberReticketHandler,
  noteMemberReticketOk,
  setMemberReticketHandler,
  takeMemberReticket,
} from '@/utils/member-connection/reticket';
import type { DashboardContext } from '../context';
import { isConnected } from '../state';

/** After a purchase or a redeemed code the running tunnel gets a ticket that knows of it. */
export function serveReticketRequests({ store, events, actions }: DashboardContext): Stop {
  let entitlementReticketFailed = false;

  async function reticketEffect(): Promise<void> {
    const { isVpnConnected, memberConnectedNodeId } = store.get();
    if (!isVpnConnected || memberConnectedNodeId === null) return;
    const why = takeMemberReticket();
    if (why === null) return;
    const { code } = await actions.ticket.performMemberTicketRefresh('entitlement_changed', { bypassThrottle: true });
    if (code === 'ok') {
      noteMemberReticketOk(why);
      entitlementReticketFailed = false;
    } else if (why === 'entitlement_gained' && !entitlementReticketFailed) {
      // Once, the next reading of the quota asks again.
      entitlementReticketFailed = true;
      actions.plan.awaitEntitlementGain();
    }
    logApp('info', '[VPN620] reticket', { why, outcome: code === 'ok' ? 'ok' : 'not_ok', code });
  }

  const reticketHandler = (): void => void reticketEffect();
  setMemberReticketHandler(reticketHandler);

  return stopAll(
    // A request waits for a tunnel whose node is known.
    store.watch(isConnected, reticketHandler),
    store.watch(({ memberConnectedNodeId }) => memberConnectedNodeId, reticketHandler),
    // The ticket of a connect is newer than any request.
    events.on('opened', ({ road }) => road === 'first_connect' && takeMemberReticket()),
    events.on('accountChanged', () => void (entitlementReticketFailed = false)),
    () => clearMemberReticketHandler(reticketHandler),
  );
}
