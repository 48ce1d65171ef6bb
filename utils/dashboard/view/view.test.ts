/*
 * Runs one real dashboard through the view derivation and compares the props that come out with
 * the state that went in. A case hands over the few state fields that it cares about, and draw
 * lays them over the store's own state without writing anything back, so one case cannot disturb
 * the next. The later tests leave the dashboard aside and check the pure text, flag and label
 * helpers, as well as the registration of report snapshots.
 */
import type { MemberSubscription } from '@/utils/plans/subscription';
import { createDashboard } from '../dashboard';
import type { DashboardState } from '../state';
import { formatBytes, formatDuration } from './byte-text';
import { keloFlag } from './node-flag';
import { fireManualReportUiSnapshot, registerManualReportUiSnapshotCallback } from './report-snapshot';
import { dashboardView } from './view';
import type { VeltraneHomeProps, VeltraneServerListProps, VeltraneSettingsPageProps } from './view-model';
import { deriveDashboardVisibleLabel, type LabelInputs } from './visible-label';

/**
 * Shared by the tests on purpose: two draws can then be compared by object identity, which
 * separate dashboards would not allow.
 */
const { store, inputs, actions } = createDashboard();
const at = (latency: number | null) => ({ latency, measuring: false });
/**
 * Node 2 has an entry without a reading and node 4 has no entry; both must count as unmeasured.
 */
const latencyMap = { 1: at(40), 2: at(null), 3: at(12) };

function draw(change: Partial<DashboardState>) {
  // The map and the raw snapshot are replaced together, so that code reading either one sees the
  // same latencies.
  const latencies = { ...inputs.get().latencies, latencyMap, getRawLatencySnapshot: () => latencyMap };
  return dashboardView({ state: { ...store.get(), ...change }, inputs: { ...inputs.get(), latencies }, actions });
}
/**
 * No page is set here, so the cast holds as long as the store starts on the home page or the
 * change leaves it there.
 */
const home = (change: Partial<DashboardState>) => draw(change).page.props as VeltraneHomeProps;

/**
 * One node for each step of the naming: a name with a region, a blank name that falls back to the
 * region, neither of them, and a name equal to its region, which must not be repeated as a
 * subtitle.
 */
const NODES = [
  { nodeId: 1, displayName: '香港 01', region: '香港', probeIp: '203.0.113.1', probePort: 1 },
  { nodeId: 2, displayName: ' ', region: '东京' },
  { nodeId: 3, displayName: '', region: ' ', health: 'maintenance' },
  { nodeId: 4, displayName: '首尔', region: '首尔' },
];

const servers = () => draw({ page: 'servers', memberNodes: NODES }).page.props as VeltraneServerListProps;

test('nodes bear the best name that they have', () => {
  const { nodes, latencyMap: shown, healthMap } = servers();
  expect(nodes).toEqual([
    { region: 1, name: '香港 01', sub: '香港' },
    { region: 2, name: '东京' },
    { region: 3, name: '会员节点' },
    { region: 4, name: '首尔' },
  ]);
  // Node 3 keeps its latency of 12 even under maintenance. Nodes 2 and 4 get no latency key,
  // rather than a null.
  expect([shown, healthMap]).toEqual([{ 1: 40, 3: 12 }, { 2: 'unknown', 3: 'maintenance', 4: 'unknown' }]);
  // Identity, not equality: the same memberNodes must give the same array again, or the list would
  // count as changed at each redraw.
  expect(servers().nodes).toBe(nodes);
});

const choice = { nodeId: 2, by: 'app' } as const;

test('the home page shows the connected node before the chosen one, and the nearest healthy latency', () => {
  const shown = { memberNodes: NODES, choice };
  // Node 3 is faster with 12, but it is under maintenance, and node 2 has no reading, so 40 from
  // node 1 is the best.
  expect(home(shown)).toMatchObject({ currentNode: { name: '东京', latency: null }, bestNodeLatency: 40 });
  const connected = { ...shown, isVpnConnected: true };
  expect(home({ ...connected, memberConnectedNodeId: 1 }).currentNode).toMatchObject({ name: '香港 01', latency: 40 });
  // A connected id that is not in the list gives null. Falling back to the choice would name a
  // node that the tunnel does not use.
  expect(home({ ...connected, memberConnectedNodeId: 9 }).currentNode).toBeNull();
  // Without a connection the connected id is ignored, and the choice shows again.
  expect(home({ ...shown, memberConnectedNodeId: 1 }).currentNode).toMatchObject({ name: '东京' });
});

test('the protocol test gets the node that the member is on, wants or was on, and one builder through every redraw', () => {
  // The connected id 1 and the last id 3 are present in the three cases; what changes is whether
  // the member is connected and whether there is a choice. That gives 1, then 2, then 3.
  const changes = [{ isVpnConnected: true, choice }, { choice }, {}];
  const hosts = changes.flatMap((change) => {
    const { overlay } = draw({ overlay: 'networktest', memberConnectedNodeId: 1, lastMemberNodeId: 3, ...change });
    // Narrows the union for the type checker. A missing overlay would shorten the list and fail
    // the comparison of ids below.
    return overlay?.name === 'networktest' ? [overlay.protocolTest] : [];
  });
  expect(hosts.map(({ nodeId }) => nodeId)).toEqual([1, 2, 3]);
  expect(new Set(hosts.map(({ buildBaseConfig }) => buildBaseConfig)).size).toBe(1);
});

// A country code must stand as a word of its own: "US-2" matches, "User 2" does not. The region
// helps when the name tells no country.
test.each([
  [{ name: 'Tokyo 01' }, '🇯🇵'],
  [{ name: '加速 01', region: 'hongkong' }, '🇭🇰'],
  [{ name: 'US-2' }, '🇺🇸'],
  [{ name: 'User 2' }, '🌐'],
  [{ name: '海外加速' }, '🚀'],
  [{}, '🌐'],
])('the row %j bears %s', (row, flag) => {
  expect(keloFlag(row)).toBe(flag);
});

const PLAN = { quotaPolicy: 'ACCOUNT_PERIOD_QUOTA_V1' };
const subscription: MemberSubscription = {
  status: 'ACTIVE',
  validUntil: null,
  subscriptionVersion: 1,
  paidVpnAccessEnabled: true,
};

// Both the plan and 2048 MB of free traffic are present in the first case, and the used-up plan
// still wins. A plan without a byte count reads as being counted, not as exhausted.
test("a plan's amount takes the place of the free traffic", () => {
  const freeTraffic = { remainingMb: 2048, nextExpiresAt: null, epoch: 0 };
  const usageData = { ...PLAN, availableBytes: '0' };
  expect(home({ usageData, subscription, freeTraffic }).periodQuota).toEqual({ amountText: '0 GB', exhausted: true });
  expect(home({ usageData: PLAN }).periodQuota).toEqual({ amountText: '统计中', exhausted: false });
  expect(home({ freeTraffic }).periodQuota).toBeNull();

  const card = (change: Partial<DashboardState>) =>
    (draw({ page: 'settings', ...change }).page.props as VeltraneSettingsPageProps).member;
  // 2048 MB read 2.0GB. The tier tells a profile that has not arrived from one that is null, and a
  // limit of 0 means no limit at all.
  expect(card({ freeTraffic })).toMatchObject({ tier: '确认中', speed: '—', quota: '2.0GB', quotaExhausted: false });
  expect(card({ accountProfile: null, usageData, subscription })).toMatchObject({ tier: '—', quota: '0 GB', quotaExhausted: true });
  expect(card({ accountProfile: { tierName: '高级会员', downloadLimitMbps: 0 } })).toMatchObject({ tier: '高级会员', speed: '不限速' });
});

const balance = { remainingMb: 5, nextExpiresAt: null };

// The two booleans are isPlanAwaited and whether a code can be entered. They are not opposites:
// after a failure, or with an older balance, the page no longer waits, but it does not offer the
// code either.
test.each<[string, Partial<DashboardState>, boolean, boolean]>([
  ['nobody has answered yet', {}, true, false],
  ['nobody has answered, and it is said', { freeTrafficFailed: true }, false, false],
  ['an empty older balance does not stand in', { cachedFreeTraffic: { ...balance, remainingMb: 0 } }, true, false],
  ['an older balance stands in', { cachedFreeTraffic: balance }, false, false],
  ['only its usage is known', { subscription: { ...subscription, status: null }, usageData: PLAN }, true, false],
  ['only its state is known', { subscription }, true, false],
  ['it is known', { subscription, usageData: PLAN }, false, false],
  ['it has ended', { subscription: { ...subscription, status: 'EXPIRED' }, usageData: PLAN }, false, true],
  ['the service tells of the free traffic alone', { freeTraffic: { ...balance, epoch: 0 } }, false, true],
])('nothing is claimed of a plan that nobody knows: %s', (_, change, isPlanAwaited, offersRedeem) => {
  const { isPlanAwaited: isQuiet, onOpenRedeem } = home(change);
  expect([isQuiet, onOpenRedeem !== undefined]).toEqual([isPlanAwaited, offersRedeem]);
});

test('an older balance stands in until the service answers', () => {
  const cachedFreeTraffic = { remainingMb: 5, nextExpiresAt: null };
  expect(home({ cachedFreeTraffic, freeTrafficFailed: true })).toMatchObject({
    freeTraffic: cachedFreeTraffic,
    freeTrafficError: false,
  });
  expect(home({ freeTrafficFailed: true })).toMatchObject({ freeTraffic: null, freeTrafficError: true });
});

// The rate limit offers no way to insist, while a pending sync does.
test.each([
  [{ kind: 'rate_limited' as const }, '请求过于频繁 · 请等待 9 秒后再试', false],
  [{ kind: 'pending' as const }, '帐号连接设置同步中 · 9 秒内不重发请求 · 点此仍要重试', true],
])('a wait for the service (%j) is explained', (kind, text, canInsist) => {
  const backoff = { nodeId: 1, remainSec: 9, ...kind };
  const hint = home({ memberPendingUi: { offerNodeSwitch: false, backoff } }).pendingSyncHint;
  expect([hint?.text, hint?.onAction !== undefined]).toEqual([text, canInsist]);
});

// Small values are padded to three digits, negative ones read as zero, and TB is the largest unit,
// so 2 ** 50 stays at 1024 TB.
test.each([
  [-1, '0 B'],
  [5, '5.00 B'],
  [1023, '1023 B'],
  [150_000, '146 KB'],
  [2 ** 50, '1024 TB'],
])('%d bytes read %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});

test('times have hours, minutes and seconds', () => {
  expect([0, 3661, 400_000].map(formatDuration)).toEqual(['00:00:00', '01:01:01', '111:06:40']);
});

const CALM: LabelInputs = {
  isConnected: false,
  isVpnBusy: false,
  isInitialSyncing: false,
  isNetworkOffline: false,
  reconnectState: 'idle',
  softValidationState: 'idle',
};

// Rows with several signals fix their precedence: a warm resume beats being offline, being offline
// yields to a busy tunnel, and a reconnect beats the initial sync.
test.each<[Partial<LabelInputs>, string]>([
  [{}, 'Disconnected'],
  [{ isConnected: true, warmResumePhase: 'hold', softValidationState: 'verifying' }, 'ConnectedVerifying'],
  [{ isConnected: true, warmResumePhase: 'crossfade', isNetworkOffline: true }, 'WarmResumeConfirming'],
  [{ isNetworkOffline: true, isVpnBusy: true }, 'Connecting'],
  [{ isNetworkOffline: true, isConnected: true }, 'NetworkOffline'],
  [{ isInitialSyncing: true }, 'InitialSyncing'],
  [{ isInitialSyncing: true, reconnectState: 'reconnecting' }, 'Reconnecting'],
  [{ isConnected: true, reconnectState: 'failed' }, 'ReconnectFailed'],
  [{ isConnected: true, isVpnBusy: true, reconnectState: 'connected' }, 'Disconnecting'],
])('the screen with %j is called %s', (change, label) => {
  expect(deriveDashboardVisibleLabel({ ...CALM, ...change })).toBe(label);
});

test('a report asks the newest screen, also after an older one has closed', async () => {
  const [older, newer] = [jest.fn(), jest.fn().mockRejectedValue(new Error('gone'))];
  const closeOlder = registerManualReportUiSnapshotCallback(older);
  const closeNewer = registerManualReportUiSnapshotCallback(newer);
  // Closing the older screen must not remove the newer callback. The rejection must not reach the
  // caller either, and once both are closed the second call finds nobody.
  closeOlder();
  await fireManualReportUiSnapshot();
  closeNewer();
  await fireManualReportUiSnapshot();
  expect([older.mock.calls.length, newer.mock.calls.length]).toEqual([0, 1]);
});
