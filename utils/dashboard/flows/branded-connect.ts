/*
 * Decides what a tap does before any connect begins: it starts one, explains why not, or only
 * changes the chosen node. The connect button goes through the gate, and an exhausted quota is
 * first checked again with the service. The smart choice and a tap on a node write selectedNodeId
 * and manualNodeId, which the next connect reads. While a tunnel runs, they accept only the node
 * it is already on. Overriding a backoff ends in the same path as the connect button.
 */
import { asRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { overrideMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { fetchUsage, quotaView } from '@/utils/plans/quota';
import {
  KELO_NODE_LOAD_FAILED_TEXT,
  KELO_QUOTA_EXHAUSTED_TOAST,
  KELO_SUB_EXPIRED_TOAST,
  keloNoNodeToast,
} from '../connect-gate';
import type { Flow } from '../context';
import { connectGateOf, decisiveFreeTraffic, isSubscribed, paidVpnAccess } from '../derived';
import { applyUsage } from '../usage';

const BUSY_TOAST = 'VPN 操作进行中，请稍候';

/** What the member's taps on connect, on the smart choice and on a node do. */
export const brandedConnectFlow: Flow<
  'handleKeloConnect' | 'handleKeloSmartSelect' | 'handleKeloPendingOverride' | 'handleKeloSelectNode'
> = (context) => {
  const { store, held, clock, inputs, actions } = context;
  const tell = (text: string) => inputs.get().showToast(text, 'info');
  const logBlocked = (data: object) => logApp('info', '[CONNECT] kelo.gate.blocked', { ...data });
  const nodesCached = () => ({ nodes_cached: store.get().memberNodes.length });

  /** The member may have bought traffic elsewhere, so the service is asked before he is turned away. */
  async function recheckQuota(): Promise<void> {
    // A second tap while the service is being asked does nothing, so one answer cannot start two
    // connects.
    if (held.quotaRecheckInFlight) return;
    held.quotaRecheckInFlight = true;
    // Taken before the request, so the usage is filed under the connect that was current when it
    // was asked for.
    const epoch = held.connectEpoch;
    const result = await fetchUsage().finally(() => {
      // Released on failure too, or one failed request would block later rechecks.
      held.quotaRecheckInFlight = false;
    });
    const data = result.ok ? asRecord(result.data) : null;
    const view = data && quotaView(data, store.get().subscription);
    const { exhausted = null, availableBytes = null } = view ?? {};
    logApp('info', '[QUOTA] gate.recheck', { ok: view !== null, exhausted, availableBytes });
    if (data) applyUsage(context, data, epoch, 'gate_recheck');

    // Expiry is tested first, because an expired plan may be exhausted as well and has its own
    // message. Without a readable answer the member is treated as exhausted and sent to the usage
    // page.
    if (view?.expired) return tell(KELO_SUB_EXPIRED_TOAST);
    if (!view || view.exhausted) {
      tell(KELO_QUOTA_EXHAUSTED_TOAST);
      return actions.openUsage();
    }
    if (store.get().memberNodes.length === 0) return tell(keloNoNodeToast(isSubscribed(store.get())));
    await actions.handleStart();
  }

  function handleKeloConnect(): void {
    const state = store.get();
    const gate = connectGateOf(state);
    // Comes before the check for a running refetch, so an exhausted member gets his recheck even
    // while the nodes are loading.
    if (gate.reason === 'quota_exhausted') return void recheckQuota();
    // A refetch in progress holds back a new connect even when the gate is open and nodes are
    // cached. A connected tunnel skips this check.
    if (held.catalogueRefetchToken !== 0 && !state.isVpnConnected) {
      logBlocked({ reason: 'nodes_load_failed', refetch_in_flight: true, ...nodesCached() });
      return tell(KELO_NODE_LOAD_FAILED_TEXT);
    }
    if (!gate.blocked) return void actions.handleStart();
    if (gate.reason === 'nodes_load_failed') {
      logBlocked({ reason: gate.reason, refetch: true, ...nodesCached() });
      actions.vpn609RefetchCatalogueGuarded('connect_button');
    } else {
      const remainingMb = decisiveFreeTraffic(state)?.remainingMb ?? null;
      logBlocked({ reason: gate.reason, paidVpnAccess: paidVpnAccess(state), remainingMb });
    }
    tell(gate.toastText);
  }

  function explainMissingNodes(): void {
    // With no load error and no refetch running, the empty list is the service's real answer, so
    // the text depends on the subscription. Otherwise the load has failed or is being repeated,
    // and another fetch is requested.
    if (!store.get().hasError && held.catalogueRefetchToken === 0) {
      return tell(keloNoNodeToast(isSubscribed(store.get())));
    }
    const refetch = actions.vpn609RefetchCatalogueGuarded('smart_button');
    logApp('info', '[CONNECT] kelo.smart.blocked', { reason: 'nodes_load_failed', refetch, ...nodesCached() });
    tell(KELO_NODE_LOAD_FAILED_TEXT);
  }

  /** Chooses a node for a running tunnel; answers whether the tunnel already runs on it. */
  function keepNode(nodeId: number, intent: 'quick' | 'manual'): boolean {
    const { memberConnectedNodeId, selectedNodeId } = store.get();
    // The node the tunnel runs on counts before the selected one. Connected to 101 with 102
    // selected, a choice of 101 answers true and 102 answers false; the selection is compared only
    // while the connected node is unknown.
    if (nodeId !== (memberConnectedNodeId ?? selectedNodeId)) return false;
    held.memberConnectIntent = intent;
    logApp('info', '[MemberMode] member_mode_same_node_toggle', { nodeId, intent });
    return true;
  }

  return {
    handleKeloConnect,

    async handleKeloSmartSelect() {
      // manualNodeId is remembered from before the waits. If it was 101 and the member taps 102
      // meanwhile, the comparison below sees the change and his choice stands.
      const { memberNodes, isLoading, manualNodeId } = store.get();
      // Nodes that are still on their way are not missing.
      if (memberNodes.length === 0 && isLoading) await actions.loadNodeList();
      const nodeId = await actions.ensureMemberSmartPickId('smart_button');
      // The member has picked a node himself since.
      if (store.get().manualNodeId !== manualNodeId) return;
      if (nodeId === null) return explainMissingNodes();
      if (!store.get().isVpnConnected) {
        // Clearing manualNodeId makes the next connect count as "quick", while the filled
        // selectedNodeId spares it another automatic pick.
        store.set({ manualNodeId: null, selectedNodeId: nodeId });
        return inputs.get().showToast('已选择最佳节点', 'success');
      }
      if (held.switchLatch || store.get().isVpnBusy) return tell(BUSY_TOAST);
      if (keepNode(nodeId, 'quick')) {
        store.set({ manualNodeId: null });
        return tell('已是最佳节点');
      }
      // Until a running tunnel can move to another node.
      tell(BUSY_TOAST);
    },

    handleKeloSelectNode(nodeId) {
      // Without a tunnel this is only a choice for the next connect. A connect already under way
      // has read its node and is not affected.
      if (!store.get().isVpnConnected) return store.set({ manualNodeId: nodeId, selectedNodeId: nodeId });
      const isBusy = held.switchLatch || store.get().isVpnBusy;
      if (!isBusy && keepNode(nodeId, 'manual')) return store.set({ manualNodeId: nodeId, selectedNodeId: nodeId });
      // Until a running tunnel can move to another node, this holds for any other node too.
      tell(BUSY_TOAST);
    },

    handleKeloPendingOverride() {
      const backoff = store.get().memberPendingUi?.backoff;
      // A backoff that names no node has nothing to override, so the notice stays as it is.
      if (!backoff || backoff.nodeId === null) return;
      // The result is empty when the backoff has already run out. The marker then says
      // "override_expired" with zeros, and the connect goes ahead all the same.
      const prior = overrideMemberPendingBackoff(backoff.nodeId, clock.now());
      fireMarker('vpn336-member-pending-backoff', {
        action: prior ? 'override' : 'override_expired',
        target_node: backoff.nodeId,
        intent: held.memberConnectIntent,
        wait_ms: prior?.waitMs ?? null,
        wait_source: prior?.waitSource ?? null,
        blocked_attempts: prior?.blockedAttempts ?? 0,
        overridden: true,
        remain_ms: prior?.remainMs ?? 0,
      });
      store.set({ memberPendingUi: null });
      // Goes through the ordinary gate again, so a spent quota or missing nodes can still stop
      // this tap.
      handleKeloConnect();
    },
  };
};
