/*
 * Checks what a member reads about an order, how polling is paced and how a payment page is
 * opened. Orders are built with the real `readOrder`, so the tables also cover how raw fields are
 * understood. The browser launcher and the web view probe are mocked, and the app state is changed
 * for one test and put back.
 */
import { openUrl } from '@/platform/open-url';
import { nativeWebViewState } from '@/platform/web-view-probe';
import { changeAppState } from '@/tests/platform/app-state';
import { readOrder } from '@/utils/commerce/purchase';
import {
  OPEN_ORDER_LIMIT_TEXT,
  openCashier,
  openOrderLimitParams,
  openOrderLimitText,
  openOrderLimitTextFromParams,
  orderView,
  purchaseSuccessText,
  retryableQueryError,
  retryPollDelay,
  startSuccessText,
  urlOrigin,
} from '.';

jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn() }));
jest.mock('@/platform/web-view-probe', () => ({ nativeWebViewState: jest.fn() }));

const PAGE = 'https://pay.veltrane.test/orders/1';
const NOON = '2026-03-07T12:00:00';

/**
 * The given facts override the defaults. An order that cannot be read throws here, so that a bad
 * fixture fails at once.
 */
function order(facts: object) {
  const read = readOrder({ orderId: 1, productId: 'YEARLY', planVersion: 1, cashierUrl: PAGE, ...facts });
  if (!read) throw new Error('no order');
  return read;
}

const UNPAID = { paymentStatus: 'OPEN_UNPAID' };
const OFFERED = { availableActions: ['CONTINUE_PAYMENT'] };
const APPLIED = { paymentStatus: 'PAID', entitlementStatus: 'APPLIED', grantId: 'g', appliedSubscriptionVersion: 5 };
/**
 * Without `STAMPS` this reads as a reset still under way, although its entitlement is applied.
 */
const RESET = { ...APPLIED, effectKind: 'PERIOD_QUOTA_RESET', dataStatus: 'AVAILABLE' };
const STAMPS = { providerConfirmedAt: NOON, quotaResetGenerationId: 3, quotaAppliedAt: NOON };

// An unpaid order without a list of actions can be paid, but one with an empty list cannot; an
// order in CREATE_UNKNOWN needs the explicit offer. Expiry counts from the very moment:
// `expiresAt` equal to `serverTime` is already expired.
test.each<[object, string, string]>([
  [UNPAID, '等待付款', 'info'],
  [{ ...UNPAID, availableActions: [] }, '付款确认中', 'info'],
  [{ ...UNPAID, ...OFFERED, cashierUrl: '' }, '付款确认中', 'info'],
  [{ ...UNPAID, ...OFFERED, expiresAt: NOON, serverTime: NOON }, '已过期', 'danger'],
  [{ paymentStatus: 'CREATE_UNKNOWN' }, '付款确认中', 'info'],
  [{ paymentStatus: 'CREATE_UNKNOWN', ...OFFERED }, '等待付款', 'info'],
  [{ paymentStatus: 'VERIFYING', ...OFFERED }, '付款确认中', 'info'],
  [APPLIED, '已开通', 'success'],
  [{ ...APPLIED, appliedSubscriptionVersion: 6 }, '开通待核对', 'warning'],
  [{ ...APPLIED, dataStatus: 'PARTIAL' }, '结果确认中', 'warning'],
  [{ ...APPLIED, entitlementStatus: 'NOT_APPLIED' }, '已付款／等待开通', 'warning'],
  [{ ...APPLIED, entitlementStatus: 'FAILED' }, '已付款／权益处理中', 'warning'],
  [{ ...RESET, ...STAMPS }, '流量重置完成', 'success'],
  [RESET, '已付款／重置处理中', 'warning'],
  [{ ...RESET, nonApplicationReason: 'SUBSCRIPTION_EXPIRED' }, '已付款／重置未完成', 'danger'],
  [{ paymentStatus: 'PAYMENT_FAILED' }, '付款失败', 'danger'],
  [{ paymentStatus: 'REFUNDED' }, '待确认', 'warning'],
])('%j reads %s', (facts, label, tone) => {
  // The two flags follow from label and tone, so every row checks them without columns of its own.
  const flags = { canResume: label === '等待付款', isSuccess: tone === 'success' };
  // The member holds version 5. An order applied as version 5 reads as his, and one applied as
  // version 6 still has to be checked.
  expect(orderView(order(facts), 5)).toMatchObject({ label, tone, ...flags });
});

test('a success names the plan, or tells of the reset', () => {
  const names = new Map([['YEARLY@1', '畅享年']]);
  // Neither order has a time at which it was applied, so its age counts as 0 and the undated
  // wording is expected.
  const bought = [order(APPLIED), order(RESET)].map((one) => ({ order: one, fetchedAtMs: Date.now() }));
  const texts = bought.map((answer) => purchaseSuccessText(answer, names));
  expect(texts).toEqual(['购买成功，畅享年已开通', '流量重置完成']);
});

test('a success that is told in the background names its time, as nobody knows when it is read', () => {
  changeAppState('background');
  const bought = order({ ...APPLIED, appliedAt: NOON });
  // The empty map makes the first text use the generic product name, which the second uses in any
  // case.
  const texts = [purchaseSuccessText({ order: bought, fetchedAtMs: Date.now() }, new Map()), startSuccessText(bought)];
  // Put back before the assertion, so that a failure does not leave later tests in the background.
  changeAppState('active');
  expect(texts).toEqual(Array(2).fill('年付套餐已于 2026/03/07 12:00 开通'));
});

test('polls slow down, heed the pause that the service asks for, and end with their window', () => {
  // At 119,999 ms the window that began at 0 is still open, by one millisecond.
  const delays = (random: number) => [0, 1, 2, 3, 9].map((step) => retryPollDelay(step, 0, null, 119_999, () => random));
  expect(delays(0)).toEqual([5000, 10_000, 20_000, 30_000, 30_000]);
  // Half of the 20% jitter adds 10%. Step 3 would be 40,000, is capped at 30,000 first and then
  // becomes 33,000.
  expect(delays(0.5)).toEqual([5500, 11_000, 22_000, 33_000, 33_000]);
  // The 20 seconds asked for outlast the first delay of 5 to 6 seconds, but they do not prolong a
  // window that is over.
  expect([retryPollDelay(0, 0, 20, 0), retryPollDelay(0, 0, 20, 120_000)]).toEqual([20_000, null]);
  expect([undefined, 30, 31].map((wait) => retryableQueryError('HTTP_429', wait))).toEqual([true, true, false]);
  const codes = ['HTTP_503', 'TIMEOUT', 'NETWORK_ERROR', 'UNKNOWN', 'HTTP_404', 'RECOVER_CAP'];
  expect(codes.filter((code) => !retryableQueryError(code))).toEqual(['HTTP_404', 'RECOVER_CAP']);
});

test.each([
  [{ maxOpenOrders: 3, nearestExpiresAt: NOON }, '最多可同时保留3笔待付款订单，请查看原订单或联系客服。最近到期：2026/03/07 12:00。'],
  [{ maxOpenOrders: 0, nearestExpiresAt: 'soon' }, OPEN_ORDER_LIMIT_TEXT],
  [{ maxOpenOrders: 2.5 }, OPEN_ORDER_LIMIT_TEXT],
  [null, OPEN_ORDER_LIMIT_TEXT],
])('the limit %j reads the same from the refusal and from the route', (data, text) => {
  // On the route 2.5 travels as "2.5" and fails the test for digits, while "0" passes it and is
  // refused as a count afterwards.
  expect([openOrderLimitText(data), openOrderLimitTextFromParams(openOrderLimitParams(data))]).toEqual([text, text]);
});

// The last column counts calls to the browser. The scheme is checked before the web view, so
// "javascript:" fails even where a web view is at hand.
test.each([
  [PAGE, 'ok', 'webview', 0],
  ['http://pay.veltrane.test/1', 'no_module', 'browser', 1],
  ['https://blocked.test/', 'no_view', 'fail', 1],
  ['intent://pay#Intent;end', 'no_module', 'fail', 0],
  ['javascript:alert(1)', 'ok', 'fail', 0],
  [null, 'ok', 'fail', 0],
] as const)('the payment page %s, with the web view "%s", opens as: %s', async (cashierUrl, webView, opening, opened) => {
  jest.mocked(nativeWebViewState).mockReturnValue(webView);
  // Cleared for each row, as the calls of earlier rows would be counted too.
  const open = jest.mocked(openUrl).mockClear();
  open.mockImplementation((url) => (url.includes('blocked') ? Promise.reject(new Error()) : Promise.resolve()));
  expect(await openCashier(order({ cashierUrl }))).toBe(opening);
  expect(open.mock.calls).toEqual(Array(opened).fill([cashierUrl]));
});

// The default port and the user name drop out of an origin. A backslash ends the host as a slash
// does, so what follows it is path. The address with three slashes is refused before it is parsed.
test.each([
  ['HTTPS://me@Pay.test:443/x', 'https://pay.test'],
  ['http://pay.test:8080?x', 'http://pay.test:8080'],
  ['https://a@pay.test:443@evil.test/', 'https://evil.test'],
  ['https://evil.test\\@pay.test/', 'https://evil.test'],
  ['https:///pay.test', null],
])('the origin of %s is %s', (url, origin) => {
  expect(urlOrigin(url)).toBe(origin);
});
