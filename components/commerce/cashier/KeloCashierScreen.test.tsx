/*
 * Drives the cashier through a real router, with the dashboard and the orders around it and a test
 * service behind it. The native web view is replaced by a plain view, whose props let a test play
 * the payment page: ask to navigate, send a message or fail. Time moves only through `pass`, so
 * the number of queries at a given moment is exact. Most tests open the cashier, change the order
 * in `shop`, let an event or some time go by, and then check where the member ends up and which
 * toast was shown.
 */
import { router, Stack } from 'expo-router';
import { act, fireEvent, renderRouter, screen } from 'expo-router/testing-library';
import { Text } from 'react-native';

import { KeloOrdersScreen } from '@/components/commerce/orders/KeloOrdersScreen';
import { onHardwareBack } from '@/platform/hardware-back';
import { shareFile } from '@/platform/share';
import type { EmbeddedPageProps } from '@/platform/web-view';
import { nativeWebViewState } from '@/platform/web-view-probe';
import { enterShop, FIRST_ORDER as ORDER_ID, type Buyer } from '@/tests/fixtures/buyer';
import { changeAppState } from '@/tests/platform/app-state';
import { contents } from '@/tests/platform/files';
import { PARTNER_IMAGE_URL, qrPng } from '@/tools/service/hosts/payment-page';
import { setGlobalToastManager } from '@/utils/notices/toast';

import { KeloCashierScreen } from './KeloCashierScreen';

jest.mock('@/platform/hardware-back', () => ({ onHardwareBack: jest.fn(() => () => {}) }));
jest.mock('@/platform/share', () => ({ shareFile: jest.fn(async () => {}) }));
jest.mock('@/platform/web-view-probe', () => ({ nativeWebViewState: jest.fn() }));
// Jest lifts this call above the imports, so the factory has to fetch `View` itself. The test id
// comes after the spread, and `page()` finds the props of the cashier by it.
jest.mock('@/platform/web-view', () => {
  const { View } = jest.requireActual('react-native');
  return { EmbeddedPage: (props: object) => <View {...props} testID="page" /> };
});

const QUERY = `GET /api/v1/payment-orders/${ORDER_ID}`;
const PAGE_URL = `https://pay.veltrane.test/orders/${ORDER_ID}`;
const PAUSED = '付款结果自动查询已暂停';

const toast = jest.fn();
let app: ReturnType<typeof renderRouter>;
let service: Buyer['service'];
let shop: Buyer['shop'];

/**
 * Even with 0 ms this lets promises that are already due settle, and their state updates land
 * inside `act`.
 */
const pass = (ms = 0) => act(() => jest.advanceTimersByTimeAsync(ms));
const page = () => screen.getByTestId('page').props as EmbeddedPageProps;
/**
 * Counts from the start of the test, so the query that opens the cashier is the first.
 */
const queries = () => service.received(QUERY).length;

/**
 * `void` hides a promise that the event may return, which keeps `act` synchronous; the `pass`
 * after it settles what the event set off.
 */
async function happen(event: () => unknown): Promise<void> {
  act(() => void event());
  await pass();
}

const press = (name: string) => happen(() => fireEvent.press(screen.getByRole('button', { name })));
/**
 * The last handler registered stands for the system's back button. It must return true, the sign
 * that the screen has dealt with the press.
 */
const pressSystemBack = () => happen(() => expect(jest.mocked(onHardwareBack).mock.lastCall?.[0]()).toBe(true));
/**
 * The link must be refused to the page; the refusal is also what starts the queries.
 */
const tapWalletLink = () => happen(() => expect(page().allowNavigation('walletpay://pay', true)).toBe(false));

/** Over the dashboard; the cashier as the checkout leaves it. */
async function open(path = `/kelo-cashier?orderId=${ORDER_ID}&from=checkout`): Promise<void> {
  app = renderRouter(
    {
      '(app)/_layout': () => <Stack screenOptions={{ headerShown: false }} />,
      '(app)/dashboard': () => <Text>dashboard</Text>,
      '(app)/kelo-cashier': KeloCashierScreen,
      '(app)/kelo-orders': KeloOrdersScreen,
    },
    { initialUrl: '/dashboard' },
  );
  // Pushed rather than opened first, so that there is a screen below to return to.
  await happen(() => router.push(path));
}

/**
 * Nothing may be left under the dashboard, or a back press would lead into a cashier that is done
 * with. The toast must have come exactly once.
 */
function expectPaidAndHome(): void {
  expect(app.getPathname()).toBe('/dashboard');
  expect(router.canGoBack()).toBe(false);
  expect(toast.mock.calls).toEqual([['购买成功，春季特惠已开通', 'success']]);
}

/**
 * One step back must reach the dashboard, which shows that the cashier is gone from the stack and
 * that the orders are there only once.
 */
function expectOrdersOverDashboard(): void {
  expect(app.getPathname()).toBe('/kelo-orders');
  act(() => router.back());
  expect(app.getPathname()).toBe('/dashboard');
  expect(toast).not.toHaveBeenCalled();
}

beforeEach(async () => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  jest.mocked(nativeWebViewState).mockReturnValue('ok');
  setGlobalToastManager(toast);
  changeAppState('active');
  const buyer = await enterShop();
  ({ service, shop } = buyer);
  // The success toast names the product, and `expectPaidAndHome` looks for this name.
  Object.assign(shop.products[0]!, { displayName: '春季特惠' });
  shop.add(buyer.member);
});

it("waits until a payment app's link is refused, then polls, and leads home once the order is paid", async () => {
  await open();
  expect(page().uri).toBe(PAGE_URL);
  // A step within the payment page's own address is let through and starts no polling: after a
  // minute there is still only the opening query.
  await happen(() => expect(page().allowNavigation(`${PAGE_URL}?step=2`, true)).toBe(true));
  await pass(60_000);
  expect(queries()).toBe(1);

  await tapWalletLink();
  expect(queries()).toBe(2);
  shop.pay(ORDER_ID);
  // Long enough for one poll, the third query, which finds the order paid. The count stays at
  // three for the next minute, so polling has ended.
  await pass(6_000);
  expectPaidAndHome();
  await pass(60_000);
  expect(queries()).toBe(3);
});

it('shares the pictures of the page that is shown, and asks no other host', async () => {
  const pressPicture = (src: string) => happen(() => page().onMessage(JSON.stringify({ t: 'img', src })));
  await open();
  await pressPicture(`${PAGE_URL}/qr.png`);
  const [uri] = jest.mocked(shareFile).mock.lastCall ?? [''];
  expect(contents.get(uri.replace('file:///', ''))).toEqual(new Uint8Array(qrPng(ORDER_ID)));

  await pressPicture(PARTNER_IMAGE_URL);
  expect(service.received(PARTNER_IMAGE_URL)).toEqual([]);
  // The only toast belongs to the second picture; the first was shared without one.
  expect(toast.mock.calls).toEqual([['二维码保存失败，请直接截图', 'error']]);
});

it.each([
  ['paid', 'applied', expectPaidAndHome],
  ['unpaid', 'open', expectOrdersOverDashboard],
] as const)('back during a query waits for it: %s', async (_, stage, expectEnd) => {
  await open();
  // Set after opening, so that it holds up only the query started by the wallet link.
  service.faults.set(QUERY, { delayMs: 3_000, times: 1 });
  await tapWalletLink();
  await pressSystemBack();
  expect(screen.getByRole('button', { name: '关闭收银台' })).toBeDisabled();
  // Still two: the back press joins the query under way instead of sending another, and its answer
  // decides between home and the orders.
  expect(queries()).toBe(2);
  shop.move(ORDER_ID, stage);
  await pass(3_000);
  expectEnd();
});

it.each([
  ['before', 1_000],
  ['after', 5_000],
])('an answer from before the background is not believed when the app returns %s it', async (_, awayMs) => {
  await open();
  // The answer to the closing query takes 3 s. After 1 s away it is still under way on the return,
  // after 5 s it has come in the background; the order was unpaid when the query was sent, yet
  // both cases must end as paid.
  service.faults.set(QUERY, { after: true, delayMs: 3_000, times: 1 });
  await press('关闭收银台');
  await happen(() => changeAppState('background'));
  shop.pay(ORDER_ID);
  await pass(awayMs);
  expect(queries()).toBe(2);
  await happen(() => changeAppState('active'));
  await pass(2_000);
  expectPaidAndHome();
});

it('tells of a success that came in the background, though the query on the return fails', async () => {
  await open();
  shop.pay(ORDER_ID);
  service.faults.set(QUERY, { delayMs: 1_000, times: 1 });
  await tapWalletLink();
  await happen(() => changeAppState('background'));
  await pass(2_000);
  // From here on queries fail, so the success can only come from the answer that arrived in the
  // background.
  service.faults.set(QUERY, { status: 503 });
  await happen(() => changeAppState('active'));
  expectPaidAndHome();
});

it('polls only in the foreground and for two minutes, and pauses at once at an error that will not pass', async () => {
  await open();
  await tapWalletLink();
  await happen(() => changeAppState('background'));
  await pass(200_000);
  // The opening query and the one from the wallet link; 200 s in the background add none.
  expect(queries()).toBe(2);

  service.faults.set(QUERY, { status: 503, times: 2 });
  await happen(() => changeAppState('active'));
  // Two failures with 503 do not pause the polling. At 119 s it still runs, at 159 s the two
  // minutes are over and the bar is there.
  await pass(119_000);
  expect(screen.queryByText(PAUSED)).toBeNull();
  await pass(40_000);
  expect(screen.getByText(PAUSED)).toBeVisible();
  const asked = queries();
  await pass(200_000);
  expect(queries()).toBe(asked);

  await press('手动查询');
  expect(screen.queryByText(PAUSED)).toBeNull();
  // The manual query has started a new run, and this refusal ends it within 6 s, far short of two
  // minutes.
  service.faults.set(QUERY, { refuse: 'NOT_FOUND', times: 1 });
  await pass(6_000);
  expect(screen.getByText(PAUSED)).toBeVisible();
  shop.pay(ORDER_ID);
  await press('手动查询');
  expectPaidAndHome();
});

it('opens from the orders, and goes back there when the order is paid but not yet applied', async () => {
  await open('/kelo-orders');
  await press('继续付款');
  expect(app.getSearchParams()).toEqual({ orderId: String(ORDER_ID), from: 'orders' });
  // Paid but not applied: the member is led back to the orders, with no success toast.
  shop.move(ORDER_ID, 'paid');
  await tapWalletLink();
  expect(screen.getByText('已付款／等待开通')).toBeVisible();
  expectOrdersOverDashboard();
});

it('offers another try when the order cannot be read, its page is no web address, or the page fails', async () => {
  service.faults.set(QUERY, { status: 500, times: 1 });
  // The second reading succeeds but gives an address that is not a web one, which must end in the
  // same error card and no page.
  shop.order(ORDER_ID).says = { cashierUrl: 'file:///data/secrets.html' };
  await open();
  await press('重新读取');
  expect(queries()).toBe(2);
  expect(screen.getByText('收银台读取失败')).toBeVisible();
  expect(screen.queryByTestId('page')).toBeNull();

  shop.order(ORDER_ID).says = {};
  await press('重新读取');
  await happen(page().onError);
  // The third query is the retry, the fourth follows the failure of the page, to learn whether the
  // order was paid there.
  expect(queries()).toBe(4);
  expect(screen.queryByTestId('page')).toBeNull();
  await press('重新读取');
  expect(page().uri).toBe(PAGE_URL);
});

it.each([
  ['at once', () => shop.pay(ORDER_ID), () => {}],
  ['by the next poll', () => {}, () => shop.pay(ORDER_ID)],
])('a member who has paid on a page that then fails is told %s, and not led to pay again', async (_, before, after) => {
  await open();
  // Either the query sent on the failure or the next poll finds the payment; both fall within the
  // 6 s below.
  before();
  await happen(page().onError);
  after();
  await pass(6_000);
  expectPaidAndHome();
});

it.each([
  ['the opening query hangs', ORDER_ID, 'ok', 1],
  ['the id is no number', 'x', 'ok', 0],
  ['there is no web view', ORDER_ID, 'no_view', 0],
] as const)('back leaves at once when %s', async (_, orderId, webView, asked) => {
  // Has to come before `open`, because the cashier loads its web view once, on its first render.
  jest.mocked(nativeWebViewState).mockReturnValue(webView);
  service.faults.set(QUERY, { delayMs: 5_000 });
  await open(`/kelo-cashier?orderId=${orderId}`);
  expect(service.received('GET /api/v1/payment-orders/*')).toHaveLength(asked);
  expect(screen.queryByText('当前版本无法内嵌收银台，请返回后重试。') !== null).toBe(webView !== 'ok');
  await press('关闭收银台');
  // The order is paid after the member has left, and the late answer must neither move them nor
  // show a toast.
  shop.pay(ORDER_ID);
  await pass(5_000);
  expectOrdersOverDashboard();
});
