/*
 * Checks the settings page from the outside, by its visible texts and the accessible names of its
 * buttons. The address look-up, the opening of links, the log and the subscription request are
 * mocked, while the page and its child components run for real. Each test arranges the mocks,
 * renders through one helper that lets pending answers come in, then taps. Fake timers let the
 * tests step through the life of a notice.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';

import { openUrl } from '@/platform/open-url';
import type { VeltraneSettingsPageProps } from '@/utils/dashboard';
import { logApp } from '@/utils/logger';
import { formatRedeemedAt } from '@/utils/plans/redeem';
import { fetchMySubscription } from '@/utils/plans/subscription';
import { officialSiteUrl } from '@/utils/website/official-site';

import VeltraneSettingsPage from './VeltraneSettingsPage';

// Jest lifts these calls above the imports, so the page's own child modules get the mocks as well.
jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/website/official-site', () => ({ officialSiteUrl: jest.fn() }));
// Only the request is replaced; the rest of the module stays real.
jest.mock('@/utils/plans/subscription', () => ({
  ...jest.requireActual('@/utils/plans/subscription'),
  fetchMySubscription: jest.fn(),
}));

/**
 * Holds no handler for the store, the orders, the devices, the connection mode or the network
 * test. A test that needs one of these entries passes it to show().
 */
const bare: VeltraneSettingsPageProps = {
  member: { tier: 'Gold', speed: '50 Mbps', quota: '3 GB', quotaExhausted: false, subscription: null },
  onClose: jest.fn(),
  onHome: jest.fn(),
  onServers: jest.fn(),
  onAlwaysOn: jest.fn(),
  onLogs: jest.fn(),
  onRegenConfig: jest.fn(),
};

const validUntil = '2026-03-07T09:05:00Z';

/**
 * The data may be a mere fragment of a real answer, which is why the result is cast by way of
 * unknown.
 */
function subscriptionReads(data: object) {
  const result = { ok: true, httpStatus: 200, data, msg: null, errorCode: null };
  jest
    .mocked(fetchMySubscription)
    .mockResolvedValue(result as unknown as Awaited<ReturnType<typeof fetchMySubscription>>);
}

async function show(change: Partial<VeltraneSettingsPageProps> = {}) {
  render(<VeltraneSettingsPage {...bare} {...change} />);
  // An empty async act gives settled promises the chance to update the page before the test looks
  // at it.
  await act(async () => undefined);
}

const tap = (name: string) => fireEvent.press(screen.getByRole('button', { name }));

beforeEach(() => {
  // This clears recorded calls but keeps implementations, so the subscription answer is set anew
  // below and each test arranges the other answers it relies on.
  jest.clearAllMocks();
  jest.useFakeTimers();
  subscriptionReads({});
});

afterEach(() => jest.useRealTimers());

// An end is shown only for an active plan with a readable time; "soon" stands for a time that
// cannot be parsed.
test.each([
  [{ status: 'ACTIVE', validUntil }, true],
  [{ status: 'EXPIRED', validUntil }, false],
  [{ status: 'ACTIVE', validUntil: 'soon' }, false],
])('the plan %j has an end to show: %s', async (data, isShown) => {
  subscriptionReads(data);
  await show();
  // The exact line and the bare label are both looked for, so a label followed by a broken date
  // fails as well.
  expect(screen.queryByText(`套餐到期：${formatRedeemedAt(validUntil)}`) !== null).toBe(isShown);
  expect(screen.queryByText(/套餐到期/) !== null).toBe(isShown);
});

test('what the dashboard knows of the plan stands there at once, and leaves no gap where no plan is', async () => {
  // This request never settles, so whatever stands on the page can only come from the member prop.
  jest.mocked(fetchMySubscription).mockReturnValue(new Promise(() => undefined));
  const withPlan = (status: string) => ({
    ...bare.member,
    subscription: { status, validUntil, subscriptionVersion: 1, paidVpnAccessEnabled: true },
  });
  await show({ member: withPlan('ACTIVE') });
  expect(screen.getByText(`套餐到期：${formatRedeemedAt(validUntil)}`)).toBeVisible();
  screen.unmount();
  await show({ member: withPlan('EXPIRED') });
  // An empty text element would match here and still take up a gap in the layout.
  expect(screen.queryByText('')).toBeNull();
});

test('entries without a screen are not there, or say that they come later', async () => {
  // The label alone is not enough: without a handler for the connection mode its row must stay
  // away.
  await show({ connectionModeLabel: '全局模式' });
  for (const name of ['购买记录', '账号与装置，查看装置管理', '连接模式，当前为全局模式']) {
    expect(screen.queryByRole('button', { name })).toBeNull();
  }
  for (const name of ['商店', '网络检测']) {
    tap(name);
    expect(screen.getByText('功能即将上线')).toBeOnTheScreen();
    // The first notice has to be gone before the next tile is tapped, or it would satisfy the
    // check for the second one.
    act(() => jest.advanceTimersByTime(3000));
    expect(screen.queryByText('功能即将上线')).toBeNull();
  }
  // A missing store handler leads to the notice, which is no way to a purchase and so must not be
  // logged as one.
  expect(logApp).not.toHaveBeenCalled();
});

test('the ways to a purchase are logged before they are taken', async () => {
  const log = jest.mocked(logApp);
  // The expectation sits inside the handler to prove the order: when the handler runs, the log
  // entry must already be there.
  const onOpenStore = jest.fn(() =>
    expect(log).toHaveBeenLastCalledWith('info', '[PURCHASE] settings.entry', { trigger: 'store' }),
  );
  const onOpenOrders = jest.fn(() =>
    expect(log).toHaveBeenLastCalledWith('info', '[PURCHASE] settings.entry', { trigger: 'orders' }),
  );
  await show({ onOpenStore, onOpenOrders });
  tap('商店');
  tap('购买记录');
  // Without these counts the test would pass even if neither handler, and so neither inner
  // expectation, ever ran.
  expect([onOpenStore, onOpenOrders].map((open) => open.mock.calls.length)).toEqual([1, 1]);
});

test('two quick taps open the official site once', async () => {
  jest.mocked(officialSiteUrl).mockResolvedValue('https://official.example');
  jest.mocked(openUrl).mockResolvedValue();
  await show();
  tap('联系我们');
  // Nothing is awaited between the two taps, so the second lands while the first look-up is still
  // under way. The third, after it has ended, must open the site again.
  tap('联系我们');
  await act(async () => undefined);
  expect(jest.mocked(openUrl).mock.calls).toEqual([['https://official.example']]);
  tap('联系我们');
  await act(async () => undefined);
  expect(openUrl).toHaveBeenCalledTimes(2);
});

// The mocks are set by functions that run inside each test; set while the table is built, they
// would overwrite one another.
test.each([
  ['there is no address', () => jest.mocked(officialSiteUrl).mockResolvedValue(null), '官网链接待提供'],
  ['the look-up fails', () => jest.mocked(officialSiteUrl).mockRejectedValue(new Error()), '无法打开官网，请稍后再试'],
  [
    'nothing opens it',
    () => {
      jest.mocked(officialSiteUrl).mockResolvedValue('https://official.example');
      jest.mocked(openUrl).mockRejectedValue(new Error());
    },
    '无法打开官网，请稍后再试',
  ],
])('says so when %s', async (_, arrange, text) => {
  arrange();
  await show();
  tap('联系我们');
  await act(async () => undefined);
  expect(screen.getByText(text)).toBeOnTheScreen();
});

test('a newer notice stays for its own time', async () => {
  jest.mocked(officialSiteUrl).mockResolvedValue(null);
  await show();
  tap('商店');
  act(() => jest.advanceTimersByTime(1700));
  tap('联系我们');
  await act(async () => undefined);
  // The store notice began at 0 and the contact notice at 1700. At 3200 the first one's time is
  // over, but the second is only 1500 old and must still stand; at 3600 it is 1900 old and gone.
  act(() => jest.advanceTimersByTime(1500));
  expect(screen.getByText('官网链接待提供')).toBeOnTheScreen();
  act(() => jest.advanceTimersByTime(400));
  expect(screen.queryByText('官网链接待提供')).toBeNull();
});
