/*
 * Opens the shop flow against a fake service and checks what shopView makes of its store. open
 * starts and focuses the flow, keeps the view from before any reply as atFirst, then lets the
 * first load finish. Tests then change the service or set faults and visit again. The router spy
 * is shared, so its calls are cleared before each test.
 */
import { enterShop, settle, type Buyer } from '@/tests/fixtures/buyer';
import { spyRouter } from '@/tests/fixtures/router';
import { noteServerReject } from '@/utils/commerce/payment-switch';
import { systemClock } from '@/utils/common/clock';
import { createShopFlow, shopView } from '.';

const PRODUCTS = 'GET /api/v1/subscription/products';

const router = spyRouter();
let buyer: Buyer;
/**
 * Does nothing until open replaces it with the flow's own stop, which ends the subscription to the
 * payment switch after each test.
 */
let close = () => {};

async function open() {
  const flow = createShopFlow({ clock: systemClock, router });
  const view = () => shopView(flow.store.get());
  close = flow.start();
  flow.focus();
  const atFirst = view();
  await jest.advanceTimersByTimeAsync(0);
  return { ...flow, view, atFirst };
}

beforeEach(async () => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  buyer = await enterShop();
});

afterEach(() => close());

// The end dates are one far ahead, one a single millisecond after the epoch and so long past, and
// none at all. Only the first plan is running and can be renewed.
test.each([
  [new Date(2099, 2, 7, 9, 5).getTime(), { detail: '有效至 2099/03/07 09:05', statusLabel: '使用中' }, true],
  [1, { detail: '剩余 724MB', statusLabel: '已到期' }, false],
  [null, { detail: '剩余 724MB', statusLabel: '未订阅' }, false],
])('a plan that ends at %s reads %j', async (validUntil, member, renewing) => {
  buyer.service.state.memberships.of(buyer.member).validUntil = validUntil;
  const { view, atFirst } = await open();
  expect(atFirst.member).toEqual({ tier: '确认中', detail: '加载中…', statusLabel: '确认中' });
  expect(view()).toMatchObject({ state: 'ready', member, renewing });
});

test('a failed load keeps the plans and the subscription, but offers no reset on old figures', async () => {
  buyer.service.state.memberships.useUpQuota(buyer.member);
  const flow = await open();
  const { items } = flow.view();
  expect(flow.view()).toMatchObject({ resetEligible: true, quotaAmount: '150 GB', resetAmount: '150 GB' });

  // Every GET under this path fails. The usage and the tier name are lost, which takes the reset
  // offer away, while the items and the subscription stay from the first load.
  buyer.faults.set('GET /api/v1/*', { status: 500 });
  await settle(flow.load());
  const member = { tier: '—', statusLabel: '使用中' };
  expect(flow.view()).toMatchObject({ state: 'error', items, member, resetEligible: false, quotaAmount: null });
});

test.each([
  ['empty', ({ shop }: Buyer) => shop.products.splice(0)],
  ['unconfigured', ({ shop }: Buyer) => (shop.config.isConfigured = false)],
  ['disabled', ({ shop }: Buyer) => (shop.config.purchaseEnabled = false)],
])('a shop that is %s by the next visit loses its list', async (state, change) => {
  const flow = await open();
  change(buyer);
  flow.focus();
  // focus has already begun a load, so this call returns at once and sends nothing. That leaves
  // two product requests: one from open, one from the second visit.
  await settle(flow.load());
  expect(flow.view()).toMatchObject({ state, items: [] });
  expect(buyer.service.received(PRODUCTS)).toHaveLength(2);
});

test('the shop closes as soon as purchases are switched off', async () => {
  const flow = await open();
  // The view must change without another load, through the flow's subscription to the switch.
  noteServerReject('PAYMENT_DISABLED', 'order');
  expect(flow.view()).toMatchObject({ state: 'disabled', items: [] });
});

test('two quick taps open one screen, and the next visit another', async () => {
  const flow = await open();
  // Taps each plan in turn with no focus between, and only the first push gets through. The focus
  // after it opens the way again for the orders screen.
  flow.view().items.forEach(flow.select);
  flow.focus();
  flow.openOrders();
  expect(router.push.mock.calls).toEqual([
    [{ pathname: '/(app)/kelo-checkout', params: { productId: 'MONTHLY' } }],
    ['/(app)/kelo-orders'],
  ]);
});
