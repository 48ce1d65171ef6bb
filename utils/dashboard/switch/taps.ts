/*
 * Turns the member's taps into either a changed setting or a switch of the tunnel. While the
 * tunnel is down, a tap only stores the choice or the preferred mode. While it is up, a node tap
 * first passes the busy check, then keepNode, and only then becomes a switch request; a mode tap
 * starts performMemberSwitch directly. The smart choice waits for nodes and a pick before it joins
 * the same path, so it reads the store again after waiting.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { logApp } from '@/utils/logger';
import { MODE_BUSY_TOAST, MODE_SWITCH_FAILED_RESTORED, type RoutingMode } from '@/utils/routing/mode';
import type { DashboardContext } from '../context';
import { isSubscribed } from '../plan/derived';
import { KELO_NODE_LOAD_FAILED_TEXT, keloNoNodeToast } from '../plan/gate';
import { BUSY_TOAST, isDashboardBusy, isMemberRtBusy } from '../rebuild/busy';
import { shownRoutingMode } from '../state';
import type { SwitchRequests } from './request';
import { setPreferredMode } from './routing-mode';
import { performMemberSwitch } from './switch';

/** What the member's taps on a node, on the smart choice and on a routing mode do. */
export function selectTaps(context: DashboardContext, requests: SwitchRequests) {
  const { store, inputs, actions } = context;
  const tell = (text: string) => inputs.get().showToast(text, 'info');

  function explainMissingNodes(): void {
    const state = store.get();
    // With no load error and no refetch under way, the empty result is explained by the plan.
    // Otherwise the catalogue is asked for again and the text speaks of a failed load.
    if (!state.hasError && !actions.nodes.isRefetchingCatalogue()) return tell(keloNoNodeToast(isSubscribed(state)));
    const refetch = actions.nodes.vpn609RefetchCatalogueGuarded('smart_button');
    const data = { reason: 'nodes_load_failed', refetch, nodes_cached: state.memberNodes.length };
    logApp('info', '[CONNECT] kelo.smart.blocked', data);
    tell(KELO_NODE_LOAD_FAILED_TEXT);
  }

  /** Answers whether the tunnel runs on this node already; only who chose it changes then. */
  function keepNode(nodeId: number, intent: 'quick' | 'manual'): boolean {
    // The node that the requests were opened with stands in while the store knows no connected
    // node. With node 7 connected, a manual tap on 7 stores 7 as chosen by the member and answers
    // true, and the tunnel is not rebuilt.
    if (nodeId !== (store.get().memberConnectedNodeId ?? requests.openedWith().nodeId)) return false;
    requests.cancel();
    store.set({ choice: { nodeId, by: intent === 'manual' ? 'member' : 'app' } });
    logApp('info', '[MemberMode] member_mode_same_node_toggle', { nodeId, intent });
    return true;
  }

  function switchMode(mode: RoutingMode): void {
    if (isMemberRtBusy(context)) return tell(MODE_BUSY_TOAST);
    const nodeId = store.get().memberConnectedNodeId;
    // The order needs a node, so a tunnel whose node is unknown keeps its mode.
    if (nodeId === null) {
      logApp('warn', '[ConnMode] mode_switch_no_node', { mode });
      return inputs.get().showToast(MODE_SWITCH_FAILED_RESTORED, 'error');
    }
    void performMemberSwitch(context, { nodeId, intent: 'mode_switch', mode, isByMember: true });
  }

  return {
    async handleKeloSmartSelect(): Promise<void> {
      // The choice object is remembered for the check after the waits. It is compared by identity,
      // and handleKeloSelectNode stores a new object while offline, so even a tap on the same node
      // counts as a newer pick.
      const { memberNodes, isLoading, choice } = store.get();
      // Nodes that are still on their way are not missing.
      if (memberNodes.length === 0 && isLoading) await actions.nodes.loadNodeList();
      const nodeId = await actions.nodes.ensureMemberSmartPickId('smart_button');
      // The member has picked a node himself since.
      if (store.get().choice !== choice) return;
      if (nodeId === null) return explainMissingNodes();
      if (!store.get().isVpnConnected) {
        store.set({ choice: { nodeId, by: 'app' } });
        return inputs.get().showToast('已选择最佳节点', 'success');
      }
      if (isDashboardBusy(context)) return tell(BUSY_TOAST);
      // keepNode changes the choice when it answers true, so it must come after the busy check.
      if (keepNode(nodeId, 'quick')) return tell('已是最佳节点');
      requests.handleMemberSwitchNode({ nodeId, intent: 'quick', isByMember: true });
    },

    handleKeloSelectNode(nodeId: number): void {
      if (!store.get().isVpnConnected) return store.set({ choice: { nodeId, by: 'member' } });
      if (isDashboardBusy(context)) return tell(BUSY_TOAST);
      if (keepNode(nodeId, 'manual')) return;
      requests.handleMemberSwitchNode({ nodeId, intent: 'manual', isByMember: true });
    },

    handleKeloSelectRoutingMode(mode: RoutingMode): void {
      // A tap on the mode already shown does nothing, whether connected or not.
      if (!BRAND_FEATURES.connectionMode || mode === shownRoutingMode(store.get())) return;
      if (store.get().isVpnConnected) return switchMode(mode);
      setPreferredMode(context, mode);
      logApp('info', '[ConnMode] preferred_changed_offline', { mode });
    },
  };
}
