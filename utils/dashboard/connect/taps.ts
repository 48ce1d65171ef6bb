import { asRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { overrideMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { showToast as showGlobalToast } from '@/utils/notices/toast';
import { fetchUsage, quotaView } from '@/utils/plans/quota';
import type { DashboardContext } from '../context';
import { connectGateOf, decisiveFreeTraffic, isSubscribed, paidVpnAccess } from '../plan/derived';
import {
  KELO_NODE_LOAD_FAILED_TEXT,
  KELO_QUOTA_EXHAUSTED_TOAST,
  KELO_SUB_EXPIRED_TOAST,
  keloNoNodeToast,
} from '../plan/gate';
import { memberConnectIntent } from '../state';

/** What the member's taps on connect do: the gate may turn him away first. */
export function connectTaps(context: DashboardContext) {
  const { store, held, clock, inputs, actions } = context;
  let quotaRecheckInFlight = false;
  const tell = (text: string) => inputs.get().showToast(text, 'info');
  const logBlocked = (data: object) => logApp('info', '[CONNECT] kelo.gate.blocked', { ...data });
  const nodesCached = () => ({ nodes_cached: store.get().memberNodes.length });

  /** The member may have bought traffic elsewhere, so the service is asked before he is turned away. */
  async function recheckQuota(): Promise<void> {
    if (quotaRecheckInFlight) return;
    quotaRecheckInFlight = true;
    const epoch = held.connectEpoch;
    const result = await fetchUsage().finally(() => {
      quotaRecheckInFlight = false;
    });
    const data = result.ok ? asRecord(result.data) : null;
    const view = data && quotaView(data, store.get().subscription);
    const { exhausted = null, availableBytes = null } = view ?? {};
    logApp('info', '[QUOTA] gate.recheck', { ok: view !== null, exhausted, availableBytes });
    if (data) actions.plan.applyUsage(data, epoch, 'gate_recheck');

    if (view?.expired) return tell(KELO_SUB_EXPIRED_TOAST);
    if (!view || view.exhausted) {
      // The usage screen would cover the dashboard's own toast at once.
      showGlobalToast(KELO_QUOTA_EXHAUSTED_TOAST, 'info');
      return actions.view.openUsage();
    }
    if (store.get().memberNodes.length === 0) return tell(keloNoNodeToast(isSubscribed(store.get())));
    await actions.connect.handleStart();
  }

  function handleKeloConnect(): void {
    const state = store.get();
    const gate = connectGateOf(state);
    if (gate.reason === 'quota_exhausted') return void recheckQuota();
    if (actions.nodes.isRefetchingCatalogue() && !state.isVpnConnected) {
      logBlocked({ reason: 'nodes_load_failed', refetch_in_flight: true, ...nodesCached() });
      return tell(KELO_NODE_LOAD_FAILED_TEXT);
    }
    if (!gate.blocked) return void actions.connect.handleStart();
    if (gate.reason === 'nodes_load_failed') {
      logBlocked({ reason: gate.reason, refetch: true, ...nodesCached() });
      actions.nodes.vpn609RefetchCatalogueGuarded('connect_button');
    } else {
      const remainingMb = decisiveFreeTraffic(state)?.remainingMb ?? null;
      logBlocked({ reason: gate.reason, paidVpnAccess: paidVpnAccess(state), remainingMb });
    }
    tell(gate.toastText);
  }

  return {
    handleKeloConnect,

    handleKeloPendingOverride(): void {
      const backoff = store.get().memberPendingUi?.backoff;
      if (!backoff || backoff.nodeId === null) return;
      const prior = overrideMemberPendingBackoff(backoff.nodeId, clock.now());
      fireMarker('vpn336-member-pending-backoff', {
        action: prior ? 'override' : 'override_expired',
        target_node: backoff.nodeId,
        intent: memberConnectIntent(store.get()),
        wait_ms: prior?.waitMs ?? null,
        wait_source: prior?.waitSource ?? null,
        blocked_attempts: prior?.blockedAttempts ?? 0,
        overridden: true,
        remain_ms: prior?.remainMs ?? 0,
      });
      store.set({ memberPendingUi: null });
      handleKeloConnect();
    },
  };
}
