/*
 * Checks the dashboard's small decisions apart from any tunnel: whether a connect is blocked and
 * with which words, what the screen is called, when a stopped engine calls for a resync, and
 * whether a failed check settles anything. The tables start from a neutral input and change a few
 * fields a row, so each row shows which condition wins over the others. Two further tests cover
 * the report callback and the counting of seconds, where the order of calls and the lateness of
 * timers matter.
 */
import { systemClock, type Clock } from '@/utils/common/clock';
import { createDashboard } from './dashboard';
import { shouldResyncOnLivenessLoss, type LivenessInput } from './follow/liveness';
import { countSeconds } from './follow/seconds';
import { isInconclusiveSoftValidation } from './follow/validate';
import { deriveKeloConnectGate, type KeloConnectGateInput } from './plan/gate';
import { fireManualReportUiSnapshot, registerManualReportUiSnapshotCallback } from './view/report-snapshot';
import { deriveDashboardVisibleLabel, type LabelInputs } from './view/visible-label';

const OPEN: KeloConnectGateInput = {
  isMemberMode: true,
  isVpnConnected: false,
  freeTrafficLoaded: true,
  remainingMb: 100,
  paidVpnAccess: false,
  quotaExhausted: false,
  subscriptionExpired: false,
  memberNodeCount: 3,
  memberNodesLoading: false,
  redeemHidden: false,
  memberNodesLoadFailed: false,
};

// The rows fix the precedence: used-up quota comes before the general lack of traffic, and paid
// access lifts that lack. Figures or nodes that are still loading do not block, nor is a running
// tunnel held up by an empty quota.
test.each<[Partial<KeloConnectGateInput>, string | null]>([
  [{}, null],
  [{ remainingMb: 0 }, '无可用流量，请购买套餐或输入序号'],
  [{ remainingMb: 0, redeemHidden: true }, '无可用流量，请购买套餐'],
  [{ remainingMb: null, subscriptionExpired: true }, '套餐已到期，请续费后再连接'],
  [{ remainingMb: 0, paidVpnAccess: true }, null],
  [{ remainingMb: 0, freeTrafficLoaded: false }, null],
  [{ remainingMb: 0, quotaExhausted: true }, '本期流量已用完，购买流量重置包可恢复当期流量'],
  [{ remainingMb: 0, quotaExhausted: true, isVpnConnected: true }, null],
  [{ memberNodeCount: 0, memberNodesLoading: true }, null],
  [{ memberNodeCount: 0 }, '暂无可用节点，请购买套餐或输入序号'],
  [{ memberNodeCount: 0, memberNodesLoadFailed: true }, '节点加载失败，请检查网络后重试'],
])('a connect with %j is answered with %j', (change, toastText) => {
  expect(deriveKeloConnectGate({ ...OPEN, ...change })).toMatchObject({ blocked: toastText !== null, toastText });
});

const CALM: LabelInputs = {
  isConnected: false,
  isVpnBusy: false,
  isInitialSyncing: false,
  isNetworkOffline: false,
  reconnectState: 'idle',
  softValidationState: 'idle',
};

// A warm resume comes before the missing network, and so does a running start or stop. Busy reads
// as Connecting without a tunnel and as Disconnecting with one.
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

// Only an engine that clearly says it is stopped, seen in the foreground and outside a switch,
// leads to a resync. A null reading is no proof.
test.each<[Partial<LivenessInput>, string]>([
  [{}, 'native_not_running'],
  [{ isSwitching: true }, 'switching'],
  [{ appState: 'background' }, 'not_foreground'],
  [{ alive: null }, 'alive_unavailable'],
  [{ alive: { isRunning: true, isConnected: false } }, 'running_but_not_connected_observed'],
])('a look at a stopped engine with %j ends in %s', (change, reason) => {
  const alive = { isRunning: false, isConnected: false };
  const input = { isVpnConnected: true, isVpnBusy: false, isSwitching: false, appState: 'active', alive, ...change };
  expect(shouldResyncOnLivenessLoss(input)).toEqual({ resync: reason === 'native_not_running', reason });
});

test('a report asks the newest screen, also after an older one has closed', async () => {
  // The newer callback rejects, so the awaited report also shows that such a failure does not
  // reach its caller.
  const [older, newer] = [jest.fn(), jest.fn().mockRejectedValue(new Error('gone'))];
  const closeOlder = registerManualReportUiSnapshotCallback(older);
  const closeNewer = registerManualReportUiSnapshotCallback(newer);
  closeOlder();
  await fireManualReportUiSnapshot();
  closeNewer();
  await fireManualReportUiSnapshot();
  expect([older.mock.calls.length, newer.mock.calls.length]).toEqual([0, 1]);
});

test('the time of a connection leaves no second out, though timers come late', async () => {
  jest.useFakeTimers();
  // Each timer comes 40 ms late. With flat waits of 1,000 ms this would add up to a whole second
  // after 25 ticks, and one number would be skipped.
  const clock: Clock = { ...systemClock, setTimer: (work, delayMs) => setTimeout(work, delayMs + 40) };
  const dashboard = createDashboard({ clock });
  const stop = countSeconds(dashboard);
  const seen = new Set<number>();
  dashboard.store.subscribe(() => void seen.add(dashboard.store.get().connectedSeconds));
  dashboard.store.set({ isVpnConnected: true });
  await jest.advanceTimersByTimeAsync(60_500);
  // 0 to 60 makes 61 values; the 0 is seen when the connection itself is set.
  expect([...seen]).toEqual(Array.from({ length: 61 }, (_, second) => second));
  stop();
  jest.useRealTimers();
});

// A wrong exit address or an HTTP 500 is a finding. A timeout is none, even under the same prefix,
// so the text after the colon counts.
test.each([
  ['unexpected-exit-ip', false],
  ['google-reach-gate-fail:http_500', false],
  ['google-reach-gate-fail:aborted-5s-timeout', true],
  ['all-probes-failed', true],
])('the check result %s leaves the question open: %s', (reason, isOpen) => {
  expect(isInconclusiveSoftValidation(reason)).toBe(isOpen);
});
