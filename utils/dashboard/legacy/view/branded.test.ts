/*
 * Checks what a brand without member sign-in shows, both through `dashboardView` and through
 * `legacyView` directly. One dashboard serves the whole file, and `draw` lays each case's changes
 * over a copy of its store's state without writing anything back, so no case depends on an earlier
 * one. The three rows in `ipList` stand for a plain row, a row with its own display name, and a
 * row that is shown merged.
 */
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { FLAGS } from '@/utils/brand';
import { readIpList } from '@/utils/nodes/rows';
import { createDashboard } from '../../dashboard';
import type { DashboardState } from '../../state';
import { dashboardView } from '../../view/view';
import type { VeltraneServerListProps } from '../../view/view-model';
import { DEFAULT_TIER } from '../state';
import { legacyView } from './view';

// The other flags of this brand are copied, since the assignment replaces its whole entry in the
// shared object.
Object.assign(FLAGS, { [BUILT_IN_BRAND_ID]: { ...FLAGS[BUILT_IN_BRAND_ID], memberAuthEnabled: false } });

const { store, inputs, actions } = createDashboard();
const at = (latency: number | null) => ({ latency, measuring: false });
const ipList = readIpList([
  { id: 1, name: 'hk-12', region: 'hk' },
  { id: 2, name: 'jp-03', displayName: '東京 01', region: '日本' },
  { id: 3, nodeType: 'vless' },
]);

/**
 * `change` is spread last so that a case can override the rows and the selection too. State and
 * latencies are new objects on every call, but `ipList` stays the same array.
 */
function draw(change: Partial<DashboardState>) {
  const latencies = { ...inputs.get().latencies, latencyMap: { 1: at(40), 2: at(null), 3: at(25) } };
  const state = { ...store.get(), ipList, selectedRegion: 2, ...change };
  return dashboardView({ state, inputs: { ...inputs.get(), latencies }, actions });
}

const CONNECTED = { isVpnConnected: true, connectedRegion: 1 };

test("without member sign-in the branded server list has the backend's rows", () => {
  const list = () => draw({ page: 'servers', ...CONNECTED }).page.props as VeltraneServerListProps;
  const { nodes, latencyMap, healthMap, manualRegion, connectedRegion } = list();
  // Row 1 has no `sub` because its region name equals its name. Row 3 appears only as the merged
  // entry -999.
  expect(nodes).toEqual([
    { region: 1, name: '香港', flag: '🇭🇰' },
    { region: 2, name: '東京 01', sub: '日本', flag: '🇯🇵' },
    { region: -999, name: '海外加速', flag: '🚀' },
  ]);
  // Row 2 has no measurement and is left out, not shown as 0. The merged entry takes the 25 of row
  // 3.
  expect([latencyMap, healthMap]).toEqual([{ 1: 40, 3: 25, [-999]: 25 }, undefined]);
  // Row 2 is selected, yet the connected row 1 is the one reported.
  expect([manualRegion, connectedRegion]).toEqual([1, 1]);
  // The second draw must return the very same array, although its state object is new.
  expect(list().nodes).toBe(nodes);
});

// In the third case the merged entry is named on the page, while the protocol test gets the real
// row 3 behind it.
test.each<[Partial<DashboardState>, object | null, number | null]>([
  [{}, { name: '東京 01', sub: '日本', flag: '🇯🇵', latency: null }, 2],
  [CONNECTED, { name: '香港', sub: '香港', flag: '🇭🇰', latency: 40 }, 1],
  [{ ...CONNECTED, connectedRegion: -999 }, { name: '海外加速', flag: '🚀', latency: 25 }, 3],
  [{ ipList: [], selectedRegion: 0 }, null, null],
])('the home page and the protocol test take the connected row before the selected one: %#', (change, node, nodeId) => {
  const { page, overlay } = draw({ overlay: 'networktest', ...change });
  expect(page.props).toMatchObject({ currentNode: node, manualPick: node !== null, bestNodeLatency: 25 });
  expect(overlay).toMatchObject({ protocolTest: { nodeId } });
});

test("the settings' card shows the backend's tier", () => {
  const tierInfo = { ...DEFAULT_TIER, tierName: '每日流量', downloadLimitMbps: 20, uploadLimitMbps: 10 };
  const member = { tier: '每日流量', speed: '下载 20M / 上传 10M' };
  expect(draw({ page: 'settings', tierInfo }).page.props).toMatchObject({ member });
});

test('the list of a brand with its own layout stays the same while the clock ticks', () => {
  // Both views share one `sources`, so `connectedSeconds` is the only value that differs between
  // them.
  const { latencies, ...heard } = inputs.get();
  const sources = { inputs: { ...heard, latencies: { ...latencies, latencyMap: { 3: at(25) } } }, actions };
  const lists = [1, 2].map((connectedSeconds) => {
    const { nodeList } = legacyView({ ...sources, state: { ...store.get(), ipList, connectedSeconds } });
    return Object.values(nodeList);
  });
  // Properties are compared by identity, so a handler or array made anew for each view fails here
  // even if its content is equal.
  expect(lists[0]?.every((value, at) => Object.is(value, lists[1]?.[at]))).toBe(true);
});
