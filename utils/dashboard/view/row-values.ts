/*
 * Brings the backend's rows into the shapes that the branded pages draw. `shownRowsOf` decides on
 * the rows, latencies and selection, and `rowValues` derives the current node, home, list and test
 * values from that one answer, so that they agree. Only the list entries are kept between calls.
 */
import { getPublicNodeDisplayName, getPublicNodeRegionName } from '@/utils/nodes/public-name';
import type { VisibleNode } from '@/utils/nodes/rows';
import type { DashboardInputs } from '../inputs';
import { shownRowsOf } from '../legacy/rows';
import type { DashboardState } from '../state';
import { keloFlag } from './node-flag';
import type { CurrentNodeSummary, ServerListNode } from './view-model';

/**
 * The flag is matched against the row's own name and region, not the public names beside it.
 */
const describe = (node: VisibleNode) => ({
  name: getPublicNodeDisplayName(node),
  sub: getPublicNodeRegionName(node) ?? undefined,
  flag: keloFlag(node),
});

function entryOf(node: VisibleNode): ServerListNode {
  const { name, sub, flag } = describe(node);
  // A region that equals the name is dropped, so that no entry says the same thing twice.
  return { region: node.id, name, flag, ...(sub !== name && { sub }) };
}

/**
 * The array itself is the key: the same list gives the same entries, which spares the page a new
 * sort. A list changed in place would keep its old entries, so a change needs a new array.
 */
const knownEntries = new WeakMap<readonly VisibleNode[], readonly ServerListNode[]>();

function entriesOf(nodes: readonly VisibleNode[]): readonly ServerListNode[] {
  const entries = knownEntries.get(nodes) ?? nodes.map(entryOf);
  knownEntries.set(nodes, entries);
  return entries;
}

/** What the branded pages show of the backend's rows, where those stand in place of a member's nodes. */
export function rowValues(state: DashboardState, inputs: DashboardInputs) {
  const { visibleNodes, listLatencyMap, shownSelectedRegion } = shownRowsOf(state, inputs);
  // Object keys are strings, so the ids are turned back into numbers.
  const measured = Object.entries(listLatencyMap).flatMap(([id, { latency }]) =>
    latency === null ? [] : [[Number(id), latency] as const],
  );
  const latencyMap: Record<number, number> = Object.fromEntries(measured);
  const shown = visibleNodes.find(({ id }) => id === shownSelectedRegion);
  const currentNode: CurrentNodeSummary | null = shown
    ? { ...describe(shown), latency: latencyMap[shown.id] ?? null }
    : null;
  // Before the first list no row is selected.
  const manualRegion = shownSelectedRegion || null;
  // The lowest latency is taken only from a list that has one, because `Math.min()` of nothing is
  // Infinity: 80 and 45 give 45, none gives null. A tested id of 0 becomes null as well.
  return {
    currentNode,
    home: {
      bestNodeLatency: measured.length > 0 ? Math.min(...Object.values(latencyMap)) : null,
      manualPick: manualRegion !== null,
    },
    serverList: {
      nodes: entriesOf(visibleNodes),
      manualRegion,
      connectedRegion: state.connectedRegion,
      latencyMap,
      healthMap: undefined,
    },
    testedNodeId: (state.isVpnConnected ? state.connectedRegion : state.selectedRegion) || null,
  };
}
