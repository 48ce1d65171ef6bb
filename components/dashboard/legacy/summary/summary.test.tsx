import { act, render, screen } from '@testing-library/react-native';

import { IpCard, StatusBar, TierCard, TrafficStats } from '@/components/dashboard';
import { DEFAULT_TIER } from '@/utils/dashboard/legacy/state';
import type { TrafficStatsProps } from '@/utils/dashboard/legacy/view';

const AT_REST: TrafficStatsProps = {
  isConnected: false,
  isVpnBusy: false,
  reconnectState: 'idle',
  retryCount: 2,
  connectedSeconds: 7,
  formatDuration: (seconds) => `${seconds}s`,
  connectStartTime: null,
  downlinkTotal: 30,
  uplinkTotal: 12,
  formatBytes: (bytes) => `${bytes}B`,
  ip: '192.0.2.1',
  ipLoading: false,
};
const UP = { isConnected: true };

const card = (change: Partial<TrafficStatsProps>) => <TrafficStats {...AT_REST} {...change} />;
const status = () => screen.getByTestId('dashboard.status');
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

// Most cases also meet the condition of a line further down, which must lose.
test.each<[string, string, Partial<TrafficStatsProps>]>([
  ['已保護 · 7s', '網路暫停', { ...UP, warmResumePhase: 'hold', isNetworkOffline: true }],
  ['正在恢復保護連線', '檢查中', { ...UP, isRestoring: true, warmResumePhase: 'recovering', reconnectState: 'failed' }],
  ['正在確認保護狀態', '已保護', { ...UP, warmResumePhase: 'confirming', softValidationState: 'verifying' }],
  ['網路暫停 — 等網路恢復自動接回', '網路暫停', { isNetworkOffline: true, isInitialSyncing: true }],
  ['正在檢查連線...', '檢查中', { isInitialSyncing: true, warmResumePhase: 'hold' }],
  ['檢查連線中...', '檢查中', { isInitialSyncing: true, reconnectState: 'detecting' }],
  ['檢查連線中...', '檢查中', { ...UP, isRestoring: true, softValidationState: 'verifying' }],
  ['重新連線中 (2/5)...', '已保護', { ...UP, reconnectState: 'reconnecting', isVpnBusy: true }],
  ['連線中斷，請手動重連', '已暴露', { reconnectState: 'failed', isVpnBusy: true }],
  ['正在連線...', '網路暫停', { isVpnBusy: true, isNetworkOffline: true }],
  ['斷線中...', '驗證中', { ...UP, isVpnBusy: true, softValidationState: 'verifying' }],
  ['已保護（驗證中） · 7s', '驗證中', { ...UP, softValidationState: 'verifying' }],
  ['已保護 · 7s', '已保護', { ...UP, isInitialSyncing: true, reconnectState: 'suspended' }],
  ['尚未建立連線', '已暴露', { softValidationState: 'verifying' }],
])('the card says %s beside the badge %s', async (text, badge, change) => {
  render(card(change));
  await pass(0);
  expect(status()).toHaveTextContent(text);
  expect(screen.getByText(badge)).toBeVisible();
});

test('the words of a connect move on with its time, and begin anew with the next', async () => {
  render(card({ isVpnBusy: true, connectStartTime: Date.now() }));
  const steps = [[2999, '正在連線...'], [1, '正在協商加密...'], [5000, '正在建立隧道...'], [7000, /^網路較慢/]] as const;
  for (const [ms, text] of steps) {
    await pass(ms);
    expect(status()).toHaveTextContent(text);
  }
  screen.rerender(card({ isVpnBusy: true, connectStartTime: Date.now() }));
  expect(status()).toHaveTextContent('正在連線...');

  screen.rerender(card(UP));
  await pass(1000);
  expect(jest.getTimerCount()).toBe(0);
  expect(screen.getByLabelText('已保護, VPN IP 192.0.2.1, 下載 30B, 上傳 12B')).toHaveTextContent(/總流量42B$/);
});

test('a warm resume fades its first words in, and shows progress only later', async () => {
  render(card({ ...UP, warmResumePhase: 'hold' }));
  screen.rerender(card({ ...UP, warmResumePhase: 'crossfade' }));
  expect(status()).toHaveTextContent('已保護 · 7s');
  await pass(200);
  expect(status()).toHaveTextContent('正在確認保護狀態');
  expect(screen.queryByTestId('dashboard.warmResume.progressRing')).toBeNull();
  screen.rerender(card({ ...UP, warmResumePhase: 'confirming' }));
  expect(screen.getByTestId('dashboard.warmResume.progressRing')).toBeVisible();
});

test('the status line, the tier and the address can each stand alone', () => {
  render(<StatusBar {...AT_REST} isVpnBusy isVpnConnected reconnectState="failed" />);
  expect(screen.getByLabelText('ReconnectFailed')).toHaveTextContent('連線中斷，請手動重連');
  screen.rerender(<StatusBar {...AT_REST} isVpnConnected />);
  expect(screen.getByLabelText('Connected')).toHaveTextContent('已保護 · 7s');

  render(<TierCard tierInfo={null} />);
  expect(screen.getByLabelText('載入中')).toHaveTextContent('載入中...');
  render(<TierCard tierInfo={{ ...DEFAULT_TIER, isThrottled: true }} />);
  expect(screen.getByLabelText('等級: 標準會員')).toHaveTextContent('標準會員尖峰降速中');
  render(<TierCard tierInfo={{ ...DEFAULT_TIER, downloadLimitMbps: 12, uploadLimitMbps: 5 }} />);
  expect(screen.getByLabelText('等級: 標準會員')).toHaveTextContent('標準會員12M / 5M');

  render(<IpCard ip="192.0.2.1" isConnected={false} isLoading />);
  expect(screen.getByLabelText('你的 IP: 192.0.2.1, 已暴露')).toHaveTextContent('你的 IP查詢中...已暴露');
});
