/*
 * Tests the row helpers together through the folder's index, from picking a node and reading its
 * configuration to the entries and marks of the visible list. The rows come from one small
 * factory, so a case spells out only the fields that matter to it. Nothing is mocked or shared
 * between tests beyond constant rows and permissions.
 */
import { DEFAULT_CLIENT_PERMISSIONS as ALLOWED } from '@/utils/credentials/jwt';
import {
  cnTreatmentBanner,
  expectedExitIpsForNode,
  isAccountMissingError,
  isVpnDataPlaneFailure,
  listLatencyMap,
  markedNodes,
  MERGED_VLESS_ID,
  parseRotationPolicy,
  pickLowestLatencyRegionId,
  pickRegionId,
  softValidationSkipForNode,
  visibleNodes,
  type IpListNode,
} from '.';

/**
 * By default a row that is not VLESS and can be connected to, since address, port and
 * configuration are all filled.
 */
const row = (change: Partial<IpListNode>): IpListNode => ({
  id: 1,
  createdAt: '',
  updatedAt: '',
  ip: '203.0.113.1',
  port: 443,
  config: '{}',
  name: '香港 01',
  region: 'hk',
  nodeType: 'sk6',
  ...change,
});
const vless = row({ id: 7, nodeType: 'vless' });
const config = (value: object) => ({ config: JSON.stringify(value) });

// A wanted id that is gone gives way to the first row that is not VLESS, and to the merged entry
// when there is none, even in an empty list.
test.each([
  [[], 5, MERGED_VLESS_ID],
  [[vless], 5, MERGED_VLESS_ID],
  [[vless, row({})], MERGED_VLESS_ID, MERGED_VLESS_ID],
  [[row({})], MERGED_VLESS_ID, 1],
  [[row({}), row({ id: 5 })], 5, 5],
])('of a list, the right node is selected', (list, wanted, id) => {
  expect(pickRegionId(list, wanted)).toBe(id);
});

test('the nearest node is one that can be connected to', () => {
  const near = { latency: 5, measuring: false };
  // Rows 7 and 2 are nearest at 5 ms but are skipped, one as VLESS and one for its empty
  // configuration. Rows 3 and 4 tie at 30 ms, and the first wins.
  const list = [vless, row({ id: 2, config: '' }), row({ id: 3 }), row({ id: 4 })];
  expect(pickLowestLatencyRegionId(list, { 7: near, 2: near, 3: { ...near, latency: 30 }, 4: { ...near, latency: 30 } })).toBe(3);
  expect(pickLowestLatencyRegionId(list, null)).toBeNull();
});

const proven = { type: 'hysteria2', productionProof: { exitIps: [' 1.1.1.1 ', '2001:db8::1', 'exit.example'] }, egressIps: ['1.1.1.1'] };

// The row's own list comes first, but "a.example" leaves it empty, so the configuration is asked.
// The node's own address is the last resort, which a VLESS row does not get.
test.each([
  ['its own list', row({ expectedExitIps: ['9.9.9.9', '9.9.9.9 '] }), ['9.9.9.9']],
  ['its configuration', row({ expectedExitIps: ['a.example'], ...config({ egressIps: ['8.8.8.8'], protocols: [proven] }) }), ['8.8.8.8', '1.1.1.1', '2001:db8::1']],
  ['proofs of other protocols', row(config({ protocols: [{ ...proven, type: 'trojan' }] })), ['203.0.113.1']],
  ['nothing', row({ config: 'broken' }), ['203.0.113.1']],
  ['nothing, as a VLESS row', vless, []],
])('a node with %s tells its exits', (_, node, exits) => {
  expect(expectedExitIpsForNode(node)).toEqual(exits);
  expect(expectedExitIpsForNode(node, true)).toEqual([]);
});

test('facts of a configuration are read with care', () => {
  // The last value names the right protocol as bare text instead of in a list, so it does not
  // count.
  const skips = [{ softValidationSkip: true }, { protocols: [{ type: 'vless-reality' }] }, { protocols: 'vless-reality' }];
  expect(skips.map((value) => softValidationSkipForNode(config(value)))).toEqual([true, true, false]);
  const banners = [{ bannerDisplay: false, treatCn: true }, { treatCn: true }, {}];
  expect(banners.map((value) => cnTreatmentBanner(config(value)))).toEqual([false, true, false]);

  // "20" is read as a number, while "long" is none and falls back to 30.
  const rotation = { enabled: true, min_minutes: '20', maxMinutes: 'long' };
  expect(parseRotationPolicy(config({ rotation }).config)).toEqual({ enabled: true, minMinutes: 20, maxMinutes: 30 });
  // An empty `connectionRotation` still takes precedence over `rotation`, and without `enabled` it
  // means no rotation.
  expect(parseRotationPolicy(config({ rotation, connectionRotation: {} }).config)).toBeNull();
  expect([parseRotationPolicy('{}'), parseRotationPolicy(null)]).toEqual([null, null]);
});

test('VLESS rows show as one entry, to those who may use them', () => {
  const rows = [vless, row({}), row({ id: 8, nodeType: 'vless' })];
  expect(visibleNodes(rows, ALLOWED).map(({ id }) => id)).toEqual([1, MERGED_VLESS_ID]);
  expect(visibleNodes(rows, { ...ALLOWED, canAccessVless: false }).map(({ id }) => id)).toEqual([1]);
  // One known distance is enough: the merged entry shows 95 ms and no longer counts as measuring,
  // though row 7 still is.
  const measured = { 7: { latency: null, measuring: true }, 8: { latency: 95, measuring: false } };
  expect(listLatencyMap(measured, rows, ALLOWED)[MERGED_VLESS_ID]).toEqual({ latency: 95, measuring: false });
  expect(listLatencyMap({ 7: measured[7] }, rows, ALLOWED)[MERGED_VLESS_ID]).toEqual({ latency: null, measuring: true });
  expect(listLatencyMap({}, rows, ALLOWED)).toEqual({});
});

test('a list marks the connected row only while its tunnel is up', () => {
  const nodes = visibleNodes([row({}), row({ id: 2 }), vless], ALLOWED);
  const selection = { isVpnConnected: true, selectedRegion: 1, connectedRegion: 2, pendingSwitchRegion: MERGED_VLESS_ID };
  expect(markedNodes(nodes, selection)).toMatchObject({
    shownSelectedRegion: 2,
    connectedNode: { id: 2 },
    pendingSwitchNode: { name: '海外加速', mergedVlessIds: [7] },
  });
  // With the tunnel down, the remembered region 2 is ignored and the member's choice, 1, is shown
  // again.
  const down = markedNodes(nodes, { ...selection, isVpnConnected: false });
  expect(down).toMatchObject({ shownSelectedRegion: 1, connectedNode: null });
});

test.each([
  [{ data: { reason: 'account_missing' } }, true, false],
  [new Error('帳號不存在，請重新登入'), true, false],
  [new Error('VPN 資料通道驗證失敗: timeout'), false, true],
  ['無法透過 VPN 連線', false, true],
  [null, false, false],
])('the failure %j: account gone %s, no traffic %s', (error, isGone, isMute) => {
  expect([isAccountMissingError(error), isVpnDataPlaneFailure(error)]).toEqual([isGone, isMute]);
});
