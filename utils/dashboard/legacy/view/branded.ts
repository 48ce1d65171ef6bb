/*
 * Turns the dashboard's state and inputs into what the branded pages display when the brand has no
 * member sign-in. The current node, the home figures and the server list all start from
 * `readRows`, so they agree on the visible rows, the latencies and the row shown as chosen. The
 * tested node and the account texts come straight from the state.
 */
import { keepLast } from '@/utils/common/keep-last';
import { getPublicNodeDisplayName, getPublicNodeRegionName } from '@/utils/nodes/public-name';
import type { VisibleNode } from '@/utils/nodes/rows';
import type { LaneView, Sources } from '../../view/lane-view';
import { keloFlag } from '../../view/node-flag';
import type { ServerListNode } from '../../view/view-model';
import { allowanceTexts } from '../allowance';
import { shownRowsOf } from '../rows';
import { testedNodeId } from './tested-node';

const describe = (node: VisibleNode) => ({
  name: getPublicNodeDisplayName(node),
  sub: getPublicNodeRegionName(node) ?? undefined,
  flag: keloFlag(node),
});

/**
 * With name and region both '香港' the entry has no `sub`; a row without a region name gets an
 * undefined one.
 */
function entryOf(node: VisibleNode): ServerListNode {
  const { name, sub, flag } = describe(node);
  return { region: node.id, name, flag, ...(sub !== name && { sub }) };
}

/** The page sorts every new list into countries. */
const entriesOf = keepLast((nodes: readonly VisibleNode[]) => nodes.map(entryOf));

function readRows({ state, inputs }: Sources) {
  const { visibleNodes, listLatencyMap, shownSelectedRegion } = shownRowsOf(state, inputs);
  // Rows with a null latency are dropped here, so later steps can treat a missing key as not
  // measured.
  const measured = Object.entries(listLatencyMap).flatMap(([id, { latency }]) =>
    latency === null ? [] : [[Number(id), latency] as const],
  );
  const latencyMap: Record<number, number> = Object.fromEntries(measured);
  // Before the first list no row is selected.
  return { visibleNodes, latencyMap, shownRegion: shownSelectedRegion || null };
}

/** The branded pages of a brand without member sign-in. */
export const rowsView: LaneView = {
  currentNode(sources) {
    const { visibleNodes, latencyMap, shownRegion } = readRows(sources);
    const shown = visibleNodes.find(({ id }) => id === shownRegion);
    // A shown id that matches no visible row gives null. The `??` keeps a latency of 0.
    return shown ? { ...describe(shown), latency: latencyMap[shown.id] ?? null } : null;
  },

  home(sources) {
    const { latencyMap, shownRegion } = readRows(sources);
    const latencies = Object.values(latencyMap);
    // `Math.min` without arguments is Infinity, hence the length check.
    return { bestNodeLatency: latencies.length > 0 ? Math.min(...latencies) : null, manualPick: shownRegion !== null };
  },

  serverList(sources) {
    const { state, actions } = sources;
    const { visibleNodes, latencyMap, shownRegion } = readRows(sources);
    return {
      nodes: entriesOf(visibleNodes),
      manualRegion: shownRegion,
      connectedRegion: state.connectedRegion,
      latencyMap,
      onSelect: actions.legacy.selectRow,
      onSmartSelect: actions.legacy.selectBestRow,
    };
  },

  testedNodeId: ({ state }) => testedNodeId(state),
  account: ({ state }) => allowanceTexts(state),
};
