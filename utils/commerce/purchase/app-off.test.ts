/*
 * Covers a build whose payment flag is mocked to false: submitting and previewing answer
 * PAYMENT_DISABLED without a request, opening the cashier fails, and yet recovery and the order
 * list still read from the service.
 */
import { draftOf, enterShop, settle } from '@/tests/fixtures/buyer';
import { fetchOrders, openCashier, readOrderPage } from '@/utils/commerce/order-view';
import { previewPurchase, recoverPending, submitOrder } from '.';

jest.mock('@/settings/payment', () => ({ APP_PAYMENT_ENABLED: false }));
jest.mock('@/platform/web-view-probe', () => ({ nativeWebViewState: () => 'ok' }));

afterEach(() => jest.useRealTimers());

test('a build without payments makes no order and opens no payment page, but still looks', async () => {
  jest.useFakeTimers();
  const buyer = await enterShop();
  expect(await submitOrder(draftOf())).toMatchObject({ code: 'PAYMENT_DISABLED', uncertain: false });
  expect(await settle(previewPurchase(draftOf()))).toMatchObject({ errorCode: 'PAYMENT_DISABLED' });
  // Planted directly as an attempt in doubt; the single lookup expected below shows that recovery
  // does not depend on the flag.
  buyer.plant('pending', { idempotencyKey: 'key', draft: draftOf(), savedAt: Date.now(), mayHaveLanded: true });
  await settle(recoverPending());
  expect(buyer.calls()).toBe('attempt');

  buyer.shop.add(buyer.member);
  const orders = readOrderPage(await settle(fetchOrders()))?.items ?? [];
  expect(await Promise.all(orders.map(openCashier))).toEqual(['fail']);
});
