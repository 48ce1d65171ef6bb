import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import type { MemberNode } from '@/utils/member-connection/connect';
import type { DashboardContext } from '../context';
import type { OpenedTunnel } from '../events';
import { isSwitch } from '../rebuild/roads';
import { manualNodeId, NO_CHOICE } from '../state';

const MEMBER_NODE_SYNC_MAX_ATTEMPTS = 2;
const MEMBER_NODE_SYNC_RETRY_MS = 3_000;
const MANUAL_PICK_CLEARED_TOAST = '所选节点已不可用，已切换为智能选择';

type Nodes = readonly MemberNode[];

/** Only a switch means to change the node: what else comes up elsewhere was sent there by the service. */
const nodeBefore = ({ road, fromNodeId = null, askedNodeId }: OpenedTunnel): number | null =>
  isSwitch(road) ? fromNodeId : askedNodeId;

const lists = (nodes: Nodes | null, id: number) => nodes?.some(({ nodeId }) => nodeId === id) === true;

/** A tunnel that comes up on another node than was meant shows that the list is old, and maybe the member's pick. */
export function followNodeChanges({ store, clock, inputs, events, actions }: DashboardContext): Stop {
  const memberNodeSyncTimer = createTimerSlot(clock);
  let memberNodeSyncGen = 0;

  function mark(tunnel: OpenedTunnel, facts: object): void {
    fireMarker('vpn579-node-switched', {
      from_node_id: nodeBefore(tunnel),
      to_node_id: tunnel.nodeId,
      reason: tunnel.reason,
      manual_pick_cleared: false,
      list_refetched: false,
      attempts: 0,
      ...facts,
      // Only a switch names its attempt.
      ...(isSwitch(tunnel.road) && { attempt: tunnel.attemptId }),
    });
  }

  function dropVanishedPick(fresh: Nodes, connectedId: number): boolean {
    const picked = manualNodeId(store.get());
    if (picked === null || picked === connectedId || lists(fresh, picked)) return false;
    store.set({ choice: NO_CHOICE });
    inputs.get().showToast(MANUAL_PICK_CLEARED_TOAST, 'info');
    return true;
  }

  async function reload(tunnel: OpenedTunnel, attempts: number): Promise<void> {
    const gen = memberNodeSyncGen;
    const before = store.get().memberNodes;
    await actions.nodes.loadNodeList({ fresh: true });
    if (gen !== memberNodeSyncGen) return;
    const after = store.get().memberNodes;
    // A load that fails leaves the list in place.
    const fresh = after === before ? null : after;
    const isListed = lists(fresh, tunnel.nodeId);
    if (!isListed && attempts < MEMBER_NODE_SYNC_MAX_ATTEMPTS) {
      return memberNodeSyncTimer.set(MEMBER_NODE_SYNC_RETRY_MS, () => void reload(tunnel, attempts + 1));
    }
    const isPickCleared = fresh !== null && dropVanishedPick(fresh, tunnel.nodeId);
    mark(tunnel, { ui_synced: isListed, manual_pick_cleared: isPickCleared, list_refetched: fresh !== null, attempts });
  }

  function syncMemberNodeUi(tunnel: OpenedTunnel): void {
    const { road, askedNodeId, nodeId } = tunnel;
    const before = nodeBefore(tunnel);
    if (before === null) return;
    const isListed = lists(store.get().memberNodes, nodeId);
    if (nodeId === before) {
      if (road === 'node_switch') mark(tunnel, { ui_synced: isListed, same_node: 1 });
    } else if (nodeId === askedNodeId) {
      mark(tunnel, { ui_synced: isListed });
    } else {
      void reload(tunnel, 1);
    }
  }

  function cancelMemberNodeSync(): void {
    memberNodeSyncGen += 1;
    memberNodeSyncTimer.clear();
  }

  return stopAll(
    events.on('opened', syncMemberNodeUi),
    events.on('closed', cancelMemberNodeSync),
    cancelMemberNodeSync,
  );
}
