/*
 * Draws the home page from one set of props for a phone that is not connected, with a few of them
 * changed for each case. The tables go through the states of the line, the main button, the
 * traffic card and the server card; further tests cover the order of hints, values that need a
 * connection, and timing. Callbacks are module-wide mocks, so a test that counts calls on them
 * must clear them first.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';

import type { VeltraneHomeProps } from '@/utils/dashboard';

import VeltraneHome from './VeltraneHome';

const actions = {
  onConnect: jest.fn(),
  onDisconnect: jest.fn(),
  onOpenRedeem: jest.fn(),
  onOpenRecords: jest.fn(),
  onOpenSettings: jest.fn(),
  onOpenServers: jest.fn(),
};

/**
 * Duration, totals and address are filled in although the line is down. So where a test finds
 * dashes, they come from the state of the line and not from missing data.
 */
const disconnected: VeltraneHomeProps = {
  brandName: 'Veltrane',
  deviceId: '7F3A09CE',
  line: 'down',
  isBusy: false,
  isInitialSyncing: false,
  isNetworkOffline: false,
  connectedSeconds: 61,
  formatDuration: (seconds) => `${seconds}s`,
  ip: '203.0.113.5',
  ipLoading: false,
  uplinkTotal: 10,
  downlinkTotal: 20,
  formatBytes: (bytes) => `${bytes}B`,
  showFreeTraffic: true,
  freeTraffic: null,
  freeTrafficError: false,
  bestNodeLatency: 48,
  currentNode: null,
  ...actions,
};

/**
 * Later draws within a test go through screen.rerender, which keeps the state of the components;
 * calling show again would mount a second page.
 */
const show = (change: Partial<VeltraneHomeProps> = {}) => render(<VeltraneHome {...disconnected} {...change} />);

type Drawn = ReturnType<typeof screen.getByText> | null;
/** Android leaves out a view that only marks a live region. */
const isLive = ({ props }: NonNullable<Drawn>) =>
  props['accessibilityLiveRegion'] === 'polite' && props['collapsable'] === false;
/**
 * Climbs from the text through its parents until one is a live region. Running out of parents
 * means that a screen reader would not be told of the change.
 */
const isAnnounced = (view: Drawn): boolean => view !== null && (isLive(view) || isAnnounced(view.parent));

const up = { line: 'protected' } as const;
const pendingSyncHint = { text: 'syncing' };

// The columns are the title, the changed props, the text of the button, the subtitle and the
// badge. In the last two rows the phase of a warm resume replaces the subtitle, while the badge
// still follows the line: "checking" keeps the badge of a tunnel, "restoring" does not.
test.each<[string, Partial<VeltraneHomeProps>, string, string, string]>([
  ['nothing runs', {}, '点击连接', '连接最佳位置', '未连接'],
  ['the first look at the engine', { isInitialSyncing: true }, '点击连接', '连接最佳位置', '未连接'],
  ['a connect', { line: 'connecting', isBusy: true }, '连接中', '正在寻找最快线路 · 请稍候', '连接中'],
  ['a tunnel', up, '断开连接', '已为您保护连接 · 点按主按钮可断开', '安全连接中'],
  ['a disconnect', { line: 'disconnecting', isBusy: true }, '关闭中', '正在关闭，请稍后', '关闭中'],
  ['a switch', { line: 'switching' }, '断开连接', '已为您保护连接 · 点按主按钮可断开', '切换中'],
  ['a switch between two tunnels', { line: 'crossing' }, '断开连接', '正在切换 · 请稍候', '切换中'],
  ['a tunnel that is brought back', { line: 'restoring' }, '断开连接', '正在恢复连接 · 请稍候', '连接中'],
  ['a tunnel that may be down', { line: 'unsure' }, '断开连接', '正在确认连接状态 · 请稍候', '确认中'],
  ['a dead line', { line: 'unavailable' }, '断开连接', '当前线路暂时无法使用 · 可切换节点或断开后重试', '当前线路不可用'],
  ['a line that comes back', { line: 'retrying' }, '断开连接', '当前线路暂时无法使用 · 可切换节点或断开后重试', '连接中'],
  ['a warm resume', { line: 'checking', warmResumePhase: 'confirming' }, '断开连接', '正在確認保護狀態', '安全连接中'],
  ['a slow one', { line: 'restoring', warmResumePhase: 'recovering' }, '断开连接', '正在恢復保護連線', '连接中'],
])('%s', (_, change, pill, subtitle, badge) => {
  show(change);
  expect(screen.getByTestId('keloHome.subtitle')).toHaveTextContent(subtitle);
  // Button and badge can read the same, as "连接中" does during a connect, so a query for a single
  // match would throw.
  expect(screen.getAllByText(pill).length).toBeGreaterThan(0);
  expect(screen.getAllByText(badge).some(isAnnounced)).toBe(true);
});

// A null stands for a press that must call nothing: being busy or the first sync blocks the button
// whether or not a tunnel is up. The name is the button's accessible one, which differs from the
// visible "点击连接".
test.each<[Partial<VeltraneHomeProps>, string, keyof typeof actions | null]>([
  [{}, '快速连线', 'onConnect'],
  [up, '断开连接', 'onDisconnect'],
  [{ isBusy: true }, '快速连线', null],
  [{ isInitialSyncing: true }, '快速连线', null],
  [{ ...up, isBusy: true }, '断开连接', null],
])('%j: the button "%s" calls %s', (change, name, action) => {
  jest.clearAllMocks();
  show(change);
  fireEvent.press(screen.getByRole('button', { name }));
  // Looks at the whole set of callbacks, so a press that also sets off a wrong one fails too.
  const called = Object.entries(actions).filter(([, mock]) => mock.mock.calls.length > 0);
  expect(called.map(([key]) => key)).toEqual(action ? [action] : []);
});

test.each(['down', 'protected'] as const)('the pill shows that it waits for the first look at the engine (%s)', (line) => {
  show({ line, isInitialSyncing: true });
  expect(screen.getByLabelText('加载中')).toBeVisible();
  // The second draw leaves isInitialSyncing false on the same line, so the spinner must go because
  // of that flag alone.
  screen.rerender(<VeltraneHome {...disconnected} line={line} />);
  expect(screen.queryByLabelText('加载中')).toBeNull();
});

test('why there is no connection: a sync under way goes before a refusal, and may offer a way out', () => {
  const onAction = jest.fn();
  // Both hints are given at once here, and the one for the sync must be there to press.
  show({ blockedHint: 'no traffic', pendingSyncHint: { ...pendingSyncHint, onAction } });
  fireEvent.press(screen.getByTestId('keloHome.pendingSyncHint'));
  expect(onAction).toHaveBeenCalledTimes(1);
  screen.rerender(<VeltraneHome {...disconnected} blockedHint="no traffic" />);
  expect(screen.getByTestId('keloHome.blockedHint')).toHaveTextContent('no traffic');
  // A connect under way outranks both hints: the subtitle tells of the search for a line although
  // both are still set.
  screen.rerender(<VeltraneHome {...disconnected} blockedHint="no traffic" line="connecting" pendingSyncHint={pendingSyncHint} />);
  expect(screen.getByTestId('keloHome.subtitle')).toHaveTextContent('正在寻找最快线路 · 请稍候');
});

test('values belong to a connection', () => {
  show();
  // The two are the uplink and the downlink; the address and the duration have dashes of their own
  // shape.
  expect(screen.getAllByText('--')).toHaveLength(2);
  for (const text of ['--.--.--.--', '--:--:--']) expect(screen.getByText(text)).toBeVisible();
  screen.rerender(<VeltraneHome {...disconnected} line="protected" />);
  for (const text of ['203.0.113.5', '10B', '20B', '61s']) expect(screen.getByText(text)).toBeVisible();
  // The address is still among the props, but while a new one is loading the dots take its place.
  screen.rerender(<VeltraneHome {...disconnected} ipLoading line="protected" />);
  expect(screen.getByText('...')).toBeVisible();
  // The address is the node's, and counts for no longer than the tunnel.
  for (const line of ['restoring', 'unsure'] as const) {
    // In these two states the tunnel is held but not known to carry traffic: the clock runs on,
    // while the address is withheld.
    screen.rerender(<VeltraneHome {...disconnected} line={line} />);
    for (const text of ['--.--.--.--', '61s']) expect(screen.getByText(text)).toBeVisible();
  }
});

// The unit is chosen before rounding: 1024 gives "1.0 GB", but 1023.6 is below the limit, stays in
// megabytes and rounds to "1024 MB".
test.each<[string, Partial<VeltraneHomeProps>, string[]]>([
  ['not read yet', {}, ['免费流量', '—', '记录 ›']],
  ['not readable', { freeTrafficError: true }, ['读取失败']],
  ['free', { freeTraffic: { remainingMb: 1024, nextExpiresAt: '1d 02:03' } }, ['1.0 GB', '剩余 1d 02:03']],
  ['free, below a gigabyte', { freeTraffic: { remainingMb: 1023.6, nextExpiresAt: null } }, ['1024 MB']],
  ["a plan's", { periodQuota: { amountText: '3 GB', exhausted: false } }, ['本期流量', '3 GB', '流量记录 ›']],
])('traffic: %s', (_, change, texts) => {
  show(change);
  for (const text of texts) expect(screen.getByText(text)).toBeVisible();
});

// The node's own latency comes first, and 0 counts as one. If it is null, the best node's 48 steps
// in; if that is null as well, the card reads "-- ms".
test.each<[string, Partial<VeltraneHomeProps>, string[]]>([
  ['none', {}, ['选择服务器 · 智能选择', '自动选择最佳节点', '48 ms']],
  ['the best', { currentNode: { name: 'A', sub: 'B', latency: 0 } }, ['A', '最佳位置 · B', '0 ms']],
  [
    'picked',
    { manualPick: true, currentNode: { name: 'A', latency: null } },
    ['选择服务器 · 手动选择', '已选择', '48 ms'],
  ],
  [
    'picked and in use',
    { ...up, manualPick: true, bestNodeLatency: null, currentNode: { name: 'A', sub: 'B', latency: null } },
    ['当前连接 · B', '-- ms'],
  ],
])('node: %s', (_, change, texts) => {
  show(change);
  // Some of the expected strings may exist only as an accessibility label, so the label is tried
  // when no text matches.
  for (const text of texts) expect(screen.queryByText(text) ?? screen.getByLabelText(text)).toBeVisible();
});

test('entries without an action are not there', () => {
  show({ onOpenRedeem: undefined, onOpenRecords: undefined });
  expect(screen.queryByRole('button', { name: '输入序号' })).toBeNull();
  expect(screen.queryByTestId('keloHome.freeTraffic.recordsEntry')).toBeNull();
  // Without onOpenRecords the traffic card loses its entry to the records but stays on the page.
  expect(screen.getByText('免费流量')).toBeVisible();
  expect(screen.queryByText('网络已断开，请检查连接')).toBeNull();
});

test('the subtitle dips out before a warm resume speaks up', () => {
  // Fake timers must be in place before the page is drawn, so that timers started by it are under
  // the test's control.
  jest.useFakeTimers();
  show({ ...up, warmResumePhase: 'hold' });
  screen.rerender(<VeltraneHome {...disconnected} line="checking" warmResumePhase="crossfade" />);
  // Right after the change the old subtitle must still be there: it fades out before its text is
  // exchanged.
  expect(screen.getByTestId('keloHome.subtitle')).toHaveTextContent('已为您保护连接 · 点按主按钮可断开');
  // The timer changes state, so it has to run inside act for the new text to be drawn before the
  // next check.
  act(() => jest.advanceTimersByTime(100));
  expect(screen.getByTestId('keloHome.subtitle')).toHaveTextContent('正在確認保護狀態');
  jest.useRealTimers();
});
