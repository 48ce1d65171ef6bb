/*
 * Draws the pages' nodes and account from the member's own node list. Its methods work from the
 * state and inputs handed to them: ids come from the state, names from `memberNodes` and latencies
 * from the inputs, joined by node id. The one thing kept between calls is the rows of the node
 * list, and taps go on to the switch actions.
 */
import { asTrimmedText } from '@/utils/common/check';
import { keepLast } from '@/utils/common/keep-last';
import type { MemberNode } from '@/utils/member-connection/connect';
import { pickLowestRttMemberNodeId } from '@/utils/member-connection/nodes';
import type { DashboardInputs } from '../inputs';
import { hasProbe } from '../nodes/probe-items';
import { manualNodeId, selectedNodeId, testedNodeId, type DashboardState } from '../state';
import type { LaneView } from './lane-view';
import type { ServerListNode } from './view-model';

/** How members know a node. A blank name is none. */
function nameOf({ displayName, region }: MemberNode): { name: string; sub?: string } {
  // With a blank display name and the region "Tokyo" the name is "Tokyo" and there is no `sub`;
  // with "A1" and "Tokyo" both are shown.
  const place = asTrimmedText(region);
  const name = asTrimmedText(displayName) ?? place ?? '会员节点';
  return { name, ...(place !== null && place !== name && { sub: place }) };
}

/**
 * A node without an entry and an entry without a value both give null, while a latency of 0 stays
 * 0.
 */
const latencyOf = ({ latencies }: DashboardInputs, nodeId: number) => latencies.latencyMap[nodeId]?.latency ?? null;

/** The page sorts every new list into countries. */
const rowsOf = keepLast((memberNodes: DashboardState['memberNodes']): readonly ServerListNode[] =>
  memberNodes.map((node) => ({ region: node.nodeId, ...nameOf(node) })),
);

/**
 * An undefined profile has not been read yet, and null is one that could not be had; they get
 * different tiers. A limit of 0 counts as no limit.
 */
function accountOf({ accountProfile: profile }: DashboardState) {
  const limit = profile?.downloadLimitMbps;
  return {
    tier: profile ? profile.tierName : profile === null ? '—' : '确认中',
    speed: profile ? (limit ? `${limit} Mbps` : '不限速') : '—',
  };
}

export const memberView: LaneView = {
  currentNode({ state, inputs }, failedId = null) {
    // The system may have ended the tunnel: its node is then no longer what the member wants to know of.
    const connectedId = state.isVpnConnected ? state.memberConnectedNodeId : null;
    const shownId = connectedId ?? failedId ?? selectedNodeId(state);
    // An id that is no longer in the list finds nothing, and the page gets null.
    const node = state.memberNodes.find(({ nodeId }) => nodeId === shownId);
    return node ? { ...nameOf(node), latency: latencyOf(inputs, node.nodeId) } : null;
  },

  home({ state, inputs }) {
    // The best node is picked from the raw snapshot but its latency is read from `latencyMap`, so
    // a picked node can still show null.
    const bestNodeId = pickLowestRttMemberNodeId(state.memberNodes, inputs.latencies.getRawLatencySnapshot());
    return {
      bestNodeLatency: bestNodeId === null ? null : latencyOf(inputs, bestNodeId),
      manualPick: manualNodeId(state) !== null,
    };
  },

  serverList({ state, inputs, actions }) {
    const { memberNodes } = state;
    // Unmeasured nodes are left out, not entered as null: 7 without a value and 8 with 40 give `{
    // 8: 40 }`.
    const measured = memberNodes.flatMap(({ nodeId }) => {
      const latency = latencyOf(inputs, nodeId);
      return latency === null ? [] : [[nodeId, latency] as const];
    });
    const unmeasurable = memberNodes.filter((node) => !hasProbe(node));
    return {
      nodes: rowsOf(memberNodes),
      manualRegion: manualNodeId(state),
      connectedRegion: state.memberConnectedNodeId,
      latencyMap: Object.fromEntries(measured),
      healthMap: Object.fromEntries(unmeasurable.map(({ nodeId, health }) => [nodeId, health ?? 'unknown'])),
      onSelect: actions.switch.handleKeloSelectNode,
      onSmartSelect: actions.switch.handleKeloSmartSelect,
    };
  },

  testedNodeId: ({ state }) => testedNodeId(state),
  account: ({ state }) => accountOf(state),
};
