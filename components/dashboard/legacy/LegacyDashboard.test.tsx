/*
 * Drives the legacy layout through the stores of createDashboard and the real view builder. show()
 * renders a host subscribed to both stores and returns set and hear, which change the state and
 * the inputs inside act; the tests then look at what is drawn, by test id, label or text. The
 * router and the account hook are mocked, and time is faked, so timers move only when a test
 * advances them.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { useSyncExternalStore } from 'react';
import { Animated } from 'react-native';

import { runtimeConfig } from '@/platform/simulated/box';
import { native } from '@/tests/platform/native-modules';
import { type BrandFlags, FLAGS } from '@/utils/brand';
import { createDashboard, type DashboardInputs } from '@/utils/dashboard';
import { legacyView } from '@/utils/dashboard/legacy/view';
import type { DashboardState } from '@/utils/dashboard/state';
import * as names from '@/utils/nodes/public-name';

import { LegacyDashboard } from './LegacyDashboard';

/**
 * Jest lifts the jest.mock calls above these lines and lets their factories name outer variables
 * only if they begin with "mock". Both are read inside inner functions, so not before they have
 * been set.
 */
const mockRouter = { push: jest.fn() };
const mockUpgrade = jest.fn<Promise<void>, [string, string]>();
jest.mock('expo-router', () => ({ useRouter: () => mockRouter }));
jest.mock('@/hooks/useAuth', () => ({ useAuth: () => ({ upgrade: mockUpgrade }) }));
jest.mock('@/utils/nodes/public-name', () => ({ __esModule: true, ...jest.requireActual('@/utils/nodes/public-name') }));

const row = (id: number, name: string, nodeType = 'sk6') =>
  ({ id, name, nodeType, region: '', ip: '192.0.2.1', port: 1, config: '{}', createdAt: '', updatedAt: '' }) as const;
const CONNECTED = { isVpnConnected: true, connectedRegion: 1 };

const part = (name: string) => screen.queryByTestId(`dashboard.${name}`);
const press = (name: string) => fireEvent.press(screen.getByTestId(`dashboard.${name}`));
/**
 * Moves the fake clock and lets promises settle inside act; with 0 it serves just to flush what is
 * already due.
 */
const pass = (ms = 0) => act(() => jest.advanceTimersByTimeAsync(ms));

/** The layout over a controller that has not been started, so that the test alone sets its state. */
async function show(first: Partial<DashboardState> = {}, flags: Partial<BrandFlags> = {}) {
  // The brand and its flags are put in place before anything is created or drawn. The whole entry
  // for 'other' is replaced, so flags from an earlier test don't carry over.
  native.box = { rc: runtimeConfig({ b: 'other' }) };
  Object.assign(FLAGS, { other: flags });
  const { store, inputs, actions } = createDashboard();
  const showToast = jest.fn();
  // The given state is spread last, so a test can override the rows or the loading flag.
  store.set({ isLoading: false, ipList: [row(1, '東京'), row(2, '大阪'), row(3, 'pool', 'vless')], ...first });
  inputs.set({ router: mockRouter, showToast });
  // This failure is up in every test; the settings test looks for its text inside the dialog.
  const toast = { message: { type: 'error', text: '失敗' } as const, opacity: new Animated.Value(1) };
  function Host() {
    const state = useSyncExternalStore(store.subscribe, store.get);
    const heard = useSyncExternalStore(inputs.subscribe, inputs.get);
    return <LegacyDashboard toast={toast} view={legacyView({ state, inputs: heard, actions })} />;
  }
  render(<Host />);
  await pass();
  // The inputs handed back are a snapshot from after the first render. Tests spread parts of it to
  // change one field of a nested group and keep the rest.
  return {
    showToast,
    inputs: inputs.get(),
    set: (change: Partial<DashboardState>) => act(() => store.set(change)),
    hear: (change: Partial<DashboardInputs>) => act(() => inputs.set(change)),
  };
}

beforeEach(() => {
  jest.useFakeTimers();
  // The mocks are shared by the whole module, so their calls are wiped here and each test counts
  // from zero.
  jest.clearAllMocks();
});
afterEach(() => jest.useRealTimers());

test('the list shows its wait before its failure, and nothing can connect without rows', async () => {
  const { set } = await show({ isLoading: true, hasError: true });
  expect(screen.getByText('載入中...')).toBeVisible();
  expect(screen.getByLabelText('重試載入節點')).toBeVisible();
  // Three rows are in the state already, so it isn't an empty list that locks the button at this
  // point.
  expect(part('connect')).toBeDisabled();
  set({ isLoading: false });
  expect(screen.getByText('載入失敗，請檢查網絡連接')).toBeVisible();
  expect(part('region.1')).toBeNull();
  set({ hasError: false });
  expect(part('connect')).toBeEnabled();
  set({ ipList: [] });
  expect(screen.getByText('暫無可用節點')).toBeVisible();
  expect(part('connect')).toBeDisabled();
});

test('the list follows the measurements, and stands still while the clock ticks', async () => {
  const { set, hear, inputs } = await show(CONNECTED);
  // Three cases in one map: row 1 has a figure and keeps showing 85ms while it is measured again,
  // row 3 has none yet and shows the wait, and row 2 has no entry and shows dashes. Row 3, the
  // vless one, is drawn under region -999.
  const latencyMap = { 1: { latency: 85, measuring: true }, 3: { latency: null, measuring: true } };
  hear({ latencies: { ...inputs.latencies, latencyMap } });
  expect(screen.getByLabelText('節點 東京, 已連線, 延遲 85ms')).toBeVisible();
  expect(part('region.-999.latency')).toHaveTextContent('測速中');
  expect(part('region.2.latency')).toHaveTextContent('---');

  // Naming a node stands for redrawing the list. The spy starts after the first draw, so a tick of
  // the clock and the traffic must leave it uncalled; the change of region afterwards proves that
  // it would notice.
  const naming = jest.spyOn(names, 'getPublicNodeDisplayName');
  set({ connectedSeconds: 1, trafficTotals: { downlinkTotal: 5, uplinkTotal: 5 } });
  expect(naming).not.toHaveBeenCalled();
  set({ connectedRegion: 2 });
  expect(naming).toHaveBeenCalled();
});

test('a candidate brings the switch button for as long as the tunnel is up', async () => {
  const { set } = await show({ ...CONNECTED, pendingSwitchRegion: 2 });
  expect(part('region.2.pendingTag')).toBeVisible();
  expect(part('switchNode.pendingNotice')).toHaveTextContent(/^候選節點：大阪。/);
  expect(part('switchNode.bottom')).toBeEnabled();
  set({ isSwitchingNode: true });
  expect(part('switchNode.pendingNotice')).toBeNull();
  expect(part('switchNode.switchingNotice')).toBeVisible();
  expect(part('switchNode.bottom')).toBeDisabled();
  // The candidate and isSwitchingNode are both still set here, so losing the tunnel is enough to
  // remove the button and the tag.
  set({ isVpnConnected: false });
  expect([part('switchNode.bottom'), part('region.2.pendingTag')]).toEqual([null, null]);
});

test('the advisory goes with the tunnel, and a warm resume holds the offline banner back', async () => {
  const { set, hear, inputs } = await show({ ...CONNECTED, android16Advisory: true });
  set({ isOnline: false });
  expect(part('android16AdvisoryBanner')).toBeVisible();
  expect(part('offlineBanner')).toBeVisible();
  set({ isVpnConnected: false });
  // The network is still down and the advisory flag still set. The hold phase alone keeps the
  // offline banner back, and it also leaves the disconnect button up although isVpnConnected is
  // false.
  hear({ warmResume: { ...inputs.warmResume, phase: 'hold' } });
  expect([part('android16AdvisoryBanner'), part('offlineBanner')]).toEqual([null, null]);
  expect(part('disconnect')).toBeVisible();
});

test('the settings open on their first tab, show a failure above themselves, and close for what they lead to', async () => {
  const { hear } = await show();
  // Assigned when the switch is flipped, which lets the test choose the moment the toggle
  // finishes.
  let finish: (done: boolean) => void;
  hear({ biometricAvailable: true, toggleBiometric: () => new Promise((resolve) => (finish = resolve)) });
  press('settings');
  // The first match for this label is skipped and the second is the dialog. getByText accepts
  // exactly one match, so the toast is drawn inside the dialog and not a second time behind it.
  const [, dialog] = screen.getAllByLabelText('設定');
  expect(dialog).toContainElement(screen.getByText('失敗'));
  fireEvent(screen.getByTestId('settings.quickLogin.toggle'), 'valueChange', true);
  press('settings.tab.network');
  expect(part('settings.networkTools')).toBeVisible();
  fireEvent.press(screen.getByText('關閉'));

  // The dialog was left on the network tab with the toggle still waiting. Opened again, it is back
  // on the first tab and the wait is still shown.
  press('settings');
  expect(screen.getByTestId('settings.quickLogin.loading')).toBeVisible();
  await act(async () => finish(true));
  expect(screen.getByTestId('settings.quickLogin.toggle')).toBeVisible();
  // Asking to log out closes the settings and brings the confirmation, whose cancel button then
  // takes it away again.
  press('settings.logout');
  expect(part('settings.membership')).toBeNull();
  fireEvent.press(screen.getByTestId('logout.cancel'));
  expect(screen.queryByTestId('logout.confirm')).toBeNull();

  hear({ isAnonymous: true });
  press('settings');
  expect([screen.queryByText('快速登入'), part('settings.logout')]).toEqual([null, null]);
  press('settings.logs');
  expect(mockRouter.push.mock.calls).toEqual([['/(app)/logs']]);
});

test('free traffic and the form for guests exist only with their flags', async () => {
  // The state asks for the form, yet without the flag it stays away.
  await show({ upgradeFormVisible: true });
  expect([part('keloFreeTraffic'), screen.queryByText('建立正式帳號')]).toEqual([null, null]);
});

test('free traffic counts down to its expiry, and leads to the codes', async () => {
  const { set } = await show({}, { promoCode: true });
  expect(part('keloFreeTraffic.recordsEntry')).toHaveTextContent('免費流量0MB');
  // 2048 MB is written as 2.0GB, and 120 seconds as 00:02.
  set({ freeTraffic: { remainingMb: 2048, nextExpiresAt: new Date(Date.now() + 120_000).toISOString(), epoch: 0 } });
  expect(part('keloFreeTraffic.recordsEntry')).toHaveTextContent('免費流量2.0GB剩餘 00:02');
  // One second past the expiry, the countdown rests at 00:00 instead of going below it.
  await pass(121_000);
  expect(part('keloFreeTraffic.countdown')).toHaveTextContent('剩餘 00:00');
  press('keloFreeTraffic.recordsEntry');
  press('keloFreeTraffic.inputEntry');
  expect(mockRouter.push.mock.calls).toEqual([['/(app)/redeem-records'], ['/(app)/redeem-input']]);
});

test('a guest makes an account: a fault and a refusal keep the form, and it cannot be left while it asks', async () => {
  const { set, showToast } = await show({ upgradeFormVisible: true }, { enableAnonymousUpgrade: true });
  const submit = () => fireEvent.press(screen.getByLabelText('建立帳號'));
  const enter = (label: string, text: string) => fireEvent.changeText(screen.getByLabelText(label), text);
  // Both are typed with spaces around them. The upgrade is called below with 'guest_1' and
  // 'secret', and a confirmation typed without spaces counts as equal.
  enter('帳號', ' guest_1 ');
  enter('密碼', ' secret ');
  submit();
  expect(screen.getByText('請確認密碼')).toBeVisible();
  enter('確認密碼', 'secret');
  expect(screen.queryByText('請確認密碼')).toBeNull();
  fireEvent.press(screen.getByLabelText('显示密碼'));

  let refuse: (error: Error) => void;
  // Only the first submit gets this promise. The second falls back to the bare mock, which returns
  // undefined, and that passes as success.
  mockUpgrade.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)));
  submit();
  // The close request comes while the call is still pending. The refusal's text can be found
  // afterwards only because the form stayed open.
  fireEvent(screen.getByText('建立正式帳號'), 'requestClose');
  await act(async () => refuse(new Error('帳號已存在')));
  expect(screen.getByText('帳號已存在')).toBeVisible();

  submit();
  await pass();
  // Two calls with equal arguments: the refusal left the fields as they were, so nothing had to be
  // typed again.
  expect(mockUpgrade.mock.calls).toEqual(Array(2).fill(['guest_1', 'secret']));
  expect(showToast).toHaveBeenCalledWith('账号创建成功！', 'success');
  expect(screen.queryByText('建立正式帳號')).toBeNull();

  set({ upgradeFormVisible: true });
  // On reopening, the password is empty, but the choice to show it, made before the first attempt,
  // has been kept.
  expect(screen.getByLabelText('密碼').props).toMatchObject({ value: '', secureTextEntry: false });
  // With no call pending, the same request now closes the form.
  fireEvent(screen.getByText('建立正式帳號'), 'requestClose');
  expect(screen.queryByText('建立正式帳號')).toBeNull();
});
