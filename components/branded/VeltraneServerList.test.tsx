/*
 * Drives the server list as a member would: unfolding countries, searching, picking nodes and
 * trying again. Rows are found by their accessible names, which hold the number of lines, the mark
 * and the latency, so a check of a name covers several of these at once. Most tests change one or
 * two props of the idle set, and update keeps the component's state so that folding can be
 * followed over several draws.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';

import { theme } from '@/components/theme';
import type { ServerListNode, VeltraneServerListProps } from '@/utils/dashboard';
import { logApp } from '@/utils/logger';

import { LatencyCell } from './servers/LatencyCell';
import VeltraneServerList from './VeltraneServerList';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
// Wraps the real cell in a mock, so it draws as usual while its calls can be counted.
jest.mock('./servers/LatencyCell', () => {
  const actual = jest.requireActual('./servers/LatencyCell');
  return { LatencyCell: jest.fn(actual.LatencyCell) };
});

/**
 * Two countries have two nodes and can be unfolded. The third has one, which can be pressed
 * without unfolding. Region 4 is the unavailable node and has no latency below.
 */
const nodes: ServerListNode[] = [
  { region: 1, name: '香港 01', sub: '九龙' },
  { region: 2, name: '香港 02' },
  { region: 3, name: '日本 01' },
  { region: 4, name: '日本 02', available: false },
  { region: 5, name: '新加坡' },
];

const actions = {
  onSelect: jest.fn(),
  onSmartSelect: jest.fn(),
  onBack: jest.fn(),
  onOpenSettings: jest.fn(),
  onRetry: jest.fn(),
};

/**
 * The latencies sit on both sides of the limits between the colours: 99, 100, 300 and 301.
 */
const idle: VeltraneServerListProps = {
  nodes,
  manualRegion: null,
  connectedRegion: null,
  latencyMap: { 1: 99, 2: 100, 3: 300, 5: 301 },
  isConnected: false,
  ...actions,
};

const show = (change: Partial<VeltraneServerListProps> = {}) => render(<VeltraneServerList {...idle} {...change} />);
const update = (change: Partial<VeltraneServerListProps>) =>
  screen.rerender(<VeltraneServerList {...idle} {...change} />);
const button = (name: string | RegExp) => screen.getByRole('button', { name });
const tap = (name: string | RegExp) => fireEvent.press(button(name));
const search = (text: string) => fireEvent.changeText(screen.getByPlaceholderText('搜索节点名称 / 地区'), text);
/** Names of the countries that are unfolded. */
const unfolded = () =>
  ['香港', '日本'].filter((name) =>
    screen.queryByRole('button', { name: new RegExp(`^${name} \\d 条`), expanded: true }),
  );

// Clears the recorded calls but keeps the implementations, so the wrapped cell goes on drawing.
beforeEach(() => jest.clearAllMocks());

test('the country of the picked node is unfolded until the member folds or unfolds one', () => {
  show({ manualRegion: 1 });
  expect(unfolded()).toEqual(['香港']);
  update({ manualRegion: 3 });
  expect(unfolded()).toEqual(['日本']);
  // The label names the picked node, so a folded country still shows where the choice lies.
  tap(/^日本 2 条线路 已选：日本 01$/);
  expect(logApp).toHaveBeenCalledWith('info', '[VPN631] group_toggle', { key: 'jp', open: false });
  // After the first press the member's own choice counts, and a newly picked node no longer
  // unfolds its country.
  update({ manualRegion: 1 });
  expect(unfolded()).toEqual([]);
  tap(/^日本 2/);
  tap(/^香港 2/);
  // Outside a search one country is open at a time: unfolding this one has folded the other.
  expect(unfolded()).toEqual(['香港']);
});

test('a search unfolds what it finds; what is folded in it holds for that search only', () => {
  show();
  tap(/^香港 2/);
  tap('搜索');
  // The spaces are trimmed, and "0" is found in the names of both countries, so a search can have
  // several open at once.
  search(' 0 ');
  expect(unfolded()).toEqual(['香港', '日本']);
  tap(/^香港 2/);
  expect(unfolded()).toEqual(['日本']);
  // A new search text forgets what was folded under the old one.
  search('01');
  expect(unfolded()).toEqual(['香港', '日本']);
  // The label still counts the country's two lines although the search lists one of them.
  expect(button(/^香港 2 条线路$/)).toBeVisible();
  expect(screen.queryByText('香港 02')).toBeNull();

  tap(/^日本 2/);
  tap('清除搜索');
  // Clearing the search brings back the folding from before it; the press made during the search
  // has left no trace.
  expect(unfolded()).toEqual(['香港']);
  search('01');
  expect(unfolded()).toEqual(['香港', '日本']);

  search(' Zürich ');
  expect(screen.getByText('找不到符合「Zürich」的节点')).toBeVisible();
  tap('搜索');
  expect(unfolded()).toEqual(['香港']);
  tap('搜索');
  expect(screen.getByPlaceholderText('搜索节点名称 / 地区')).toHaveProp('value', '');
});

test('a tap picks a node that is available, unless a switch is under way', () => {
  show({ manualRegion: 3 });
  tap(/^日本 02/);
  expect(button(/^日本 02 不可用$/)).toBeDisabled();
  // Region 3 is picked already, yet pressing it again still reports it.
  tap(/^日本 01/);
  tap(/^新加坡/);
  expect(actions.onSelect.mock.calls).toEqual([[3], [5]]);

  update({ manualRegion: 3, switchingRegion: 5 });
  // During a switch the nodes ignore presses, so the count below stays at 2, but the best location
  // still answers.
  for (const name of [/^日本 01/, /^新加坡/, /^最佳位置/]) tap(name);
  expect(button(/^新加坡/)).toBeBusy();
  expect(actions.onSelect).toHaveBeenCalledTimes(2);
  expect(actions.onSmartSelect).toHaveBeenCalledTimes(1);
});

test('tells the node in use from the picked one', () => {
  show({ isConnected: true, connectedRegion: 5 });
  expect(button('最佳位置 当前连接：新加坡 已选择')).toBeSelected();
  // An automatic choice marks the node as in use but selects the best location, not the node.
  expect(button('新加坡 1 条线路 智能分配 · 使用中 301 ms')).not.toBeSelected();
  expect(screen.getByText('智能分配 · 使用中')).toBeVisible();

  update({ isConnected: true, connectedRegion: 5, manualRegion: 5 });
  expect(button('最佳位置 智能选择')).not.toBeSelected();
  // The no-break spaces and the word joiner keep the count and its mark on one line when the text
  // wraps, so the match must contain them.
  expect(screen.getByText('1 条线路\u00A0·\u00A0已\u2060选\n使用中')).toBeVisible();

  update({ isConnected: true, connectedRegion: 1, manualRegion: 2 });
  // When the picked and the used node share a country, its label names the picked one.
  expect(button('香港 2 条线路 已选：香港 02')).toBeVisible();
  expect(button('香港 01 九龙 使用中 99 ms')).toBeVisible();
  update({ isConnected: true, connectedRegion: 1, manualRegion: 5 });
  expect(button('香港 2 条线路 使用中：香港 01')).toBeVisible();
  // Region 77 is not among the nodes, so no name can be given and the general text stays.
  update({ isConnected: true, connectedRegion: 77 });
  expect(button('最佳位置 智能选择 已选择')).toBeVisible();
});

test('a missing latency is being measured, or cannot be', () => {
  show({ latencyMap: {} });
  expect(button('新加坡 1 条线路 测速中')).toBeVisible();
  // A known health without a latency means that the node was looked at, so the text no longer says
  // that it is being measured.
  update({ latencyMap: {}, healthMap: { 5: 'healthy' } });
  expect(button('新加坡 1 条线路 延迟未知')).toBeVisible();
});

test('a new latency redraws its own node only', () => {
  show({ manualRegion: 1 });
  jest.mocked(LatencyCell).mockClear();
  // Changes one latency and also passes a new onSelect; a row that redraws for a new callback
  // would show up in the calls.
  update({ manualRegion: 1, latencyMap: { ...idle.latencyMap, 2: 42 }, onSelect: jest.fn() });
  expect(jest.mocked(LatencyCell).mock.calls.map(([{ latencyText }]) => latencyText)).toEqual(['42 ms']);
});

test('without nodes it says why, and offers another try only where there is one', () => {
  show({ nodes: [], loading: true, loadFailed: true });
  expect(screen.getByLabelText('加载中')).toBeVisible();
  update({ nodes: [], loadFailed: true });
  tap('重试');
  // Called without arguments: the press event must not be passed on to the caller.
  expect(actions.onRetry).toHaveBeenCalledWith();
  update({ nodes: [], loadFailed: true, onRetry: undefined });
  expect(screen.getByText('节点加载失败，请检查网络后重试')).toBeVisible();
  expect(screen.queryByRole('button', { name: '重试' })).toBeNull();
  update({ nodes: [] });
  expect(screen.getByText('暂无可用节点')).toBeVisible();
  // Loading and failure take over the page just when there are no nodes; a list that is there
  // stays usable.
  update({ loading: true, loadFailed: true });
  expect(button(/^新加坡/)).toBeVisible();
});

// Both ends of the middle range belong to it: 100 and 300 are orange, 99 and 301 are not.
test.each([
  [99, theme().primary],
  [100, '#ff9800'],
  [300, '#ff9800'],
  [301, '#9aa6b5'],
])('a latency of %i ms has the colour %s', (latency, color) => {
  show({ latencyMap: { 5: latency } });
  expect(screen.getByText(`${latency} ms`)).toHaveStyle({ color });
});
