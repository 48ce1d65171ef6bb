/*
 * Runs the orders screen in a router against a shop fixture, covering the limit notice, a failed
 * list and a build without payments. Each test prepares the buyer's orders or faults first and
 * opens the screen after that, since the screen reads them as it loads.
 */
import { act, fireEvent, renderRouter, screen } from 'expo-router/testing-library';

import { openUrl } from '@/platform/open-url';
import { SUPPORT_TG_HANDLE, SUPPORT_TG_URL } from '@/settings/support';
import { enterShop, type Buyer } from '@/tests/fixtures/buyer';
import { saveTracked } from '@/utils/commerce/purchase';

import { KeloOrdersScreen } from './KeloOrdersScreen';

jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => {}) }));

let buyer: Buyer;

/**
 * Moving the fake clock by 0 ms inside act lets the pending promises and the timers already due
 * finish, so the first load has settled before the checks.
 */
async function open(query = ''): Promise<void> {
  renderRouter({ 'kelo-orders': KeloOrdersScreen }, { initialUrl: `/kelo-orders?${query}` });
  await act(() => jest.advanceTimersByTimeAsync(0));
}

beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});

// The number alone is not enough: max=5 without notice=limit must show nothing, which the optional
// chain below turns into undefined.
it.each([
  ['notice=limit&max=5', '最多可同时保留5笔待付款订单，请查看原订单或联系客服。'],
  ['max=5', undefined],
])('tells of the limit of open orders only when asked to: %s', async (query, notice) => {
  await open(query);
  expect(screen.queryByText(/待付款订单/)?.props['children']).toBe(notice);
  expect(screen.getByText('暂无购买记录')).toBeVisible();
});

it('shows the open purchase with its way to support, although the list cannot be read', async () => {
  // The tracked order id is what still brings up a card after the list request fails with 500.
  await saveTracked(buyer.shop.add(buyer.member, { stage: 'verifying' }).orderId);
  buyer.faults.set('GET /api/v1/payment-orders', { status: 500 });
  await open();
  expect(screen.getByText('付款确认中')).toBeVisible();
  expect(screen.queryByText('购买记录读取失败')).toBeNull();
  fireEvent.press(screen.getByRole('link', { name: `联系客服 ${SUPPORT_TG_HANDLE}` }));
  expect(openUrl).toHaveBeenCalledWith(SUPPORT_TG_URL);
});

it('offers no payment in a build without payments', async () => {
  const switchedOff = jest.replaceProperty(jest.requireActual('@/settings/payment'), 'APP_PAYMENT_ENABLED', false);
  buyer.shop.add(buyer.member);
  await open();
  // Restored ahead of the checks, so a failed one does not leave payments switched off for later
  // tests.
  switchedOff.restore();
  expect(screen.getByText('等待付款')).toBeVisible();
  expect(screen.queryByText('继续付款')).toBeNull();
});
