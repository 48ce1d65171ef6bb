/*
 * Runs the payment switch against a simulated shop and key-value store, with fake timers so that
 * ages and delays are exact. The cases cover how long a confirmation lasts, what a restart takes
 * from the cache, and which news overrules an answer on its way. The switch is module state, so
 * the order of calls within a test matters.
 */
import { enterShop, settle, type Buyer } from '@/tests/fixtures/buyer';
import { failing, stored } from '@/tests/platform/key-value';
import {
  noteProductsOk,
  noteServerReject,
  PAYMENT_CONFIG_CACHE_KEY,
  paymentSwitch,
  refreshPaymentConfig,
  resetPaymentConfig,
  subscribePaymentSwitch,
} from '.';

let buyer: Buyer;
beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});
afterEach(() => jest.useRealTimers());

const MINUTE = 60_000;
const CONFIG = 'GET /api/v1/member/payment-config';
const refresh = (now?: number) => settle(refreshPaymentConfig('foreground', now));

test('the service is asked once in half an hour, and listeners hear only of changes', async () => {
  const heard: string[] = [];
  const stop = subscribePaymentSwitch(() => heard.push(paymentSwitch()));
  const start = Date.now();
  buyer.shop.config.purchaseEnabled = false;
  await refresh(start);
  expect(stored.get(PAYMENT_CONFIG_CACHE_KEY)).toBe(`{"state":"off","at":${start}}`);
  // One millisecond short of the interval still counts as fresh; at exactly 30 minutes the service
  // is asked again.
  await refresh(start + 30 * MINUTE - 1);
  expect(buyer.calls()).toBe('config');
  await refresh(start + 30 * MINUTE);
  expect(buyer.calls()).toBe('config');
  resetPaymentConfig();
  stop();
  // The second "off" changed nothing and the listener had left before the products came, so two
  // entries remain.
  noteProductsOk();
  expect(heard).toEqual(['off', 'unknown']);
});

// An age of 40 minutes is past the limit and one of -10 is negative, so neither is fresh and the
// service's "on" wins. An "unknown" entry is not read as a confirmation at all.
test.each([
  ['fresh', 'off', 10, 'off'],
  ['old', 'off', 40, 'on'],
  ['from the future', 'off', -10, 'on'],
  ['no confirmation', 'unknown', 10, 'on'],
])('after a restart, a cached state that is %s (%s, %d minutes) ends as "%s"', async (_, state, minutes, expected) => {
  stored.set(PAYMENT_CONFIG_CACHE_KEY, JSON.stringify({ state, at: Date.now() - minutes * MINUTE }));
  expect(await refresh()).toBe(expected);
});

test.each([
  ['a sign-out', resetPaymentConfig, 'unknown'],
  ['a refusal', () => noteServerReject('PAYMENT_DISABLED', 'order'), 'off'],
])('an answer is dropped when %s came while it was on its way', async (_, news, expected) => {
  buyer.faults.set(CONFIG, { delayMs: 2000 });
  const refreshed = refreshPaymentConfig('cold');
  // Halfway through the two-second reply, so the news arrives while the request is open.
  await jest.advanceTimersByTimeAsync(1000);
  news();
  expect(await settle(refreshed)).toBe(expected);
});

test('a sign-out takes the cache with it, also one that is just being read', async () => {
  stored.set(PAYMENT_CONFIG_CACHE_KEY, JSON.stringify({ state: 'off', at: Date.now() }));
  buyer.faults.set(CONFIG, { status: 503 });
  const refreshed = refreshPaymentConfig('cold');
  resetPaymentConfig();
  // Had the entry been taken it would be fresh, and the result would be "off".
  expect(await settle(refreshed)).toBe('unknown');
  expect(stored.has(PAYMENT_CONFIG_CACHE_KEY)).toBe(false);
});

test('what is unclear makes the switch unknown; other refusals and a failing store leave it alone', async () => {
  failing.add('get').add('set');
  expect(await refresh()).toBe('on');
  noteServerReject('PRODUCT_UNAVAILABLE', 'order');
  expect(paymentSwitch()).toBe('on');
  noteServerReject('PAYMENT_CONFIG_UNAVAILABLE', 'order');
  expect(paymentSwitch()).toBe('unknown');
  // Back to "on" first, so that the last "unknown" can only come from the reply whose flag is text
  // instead of a boolean.
  noteProductsOk();
  buyer.faults.set(CONFIG, { body: { code: 0, data: { purchaseEnabled: 'true' } } });
  expect(await refresh(Date.now() + 31 * MINUTE)).toBe('unknown');
});
