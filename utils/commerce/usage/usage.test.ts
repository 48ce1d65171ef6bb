/*
 * Runs the usage flow and its view against a buyer fixture with fake timers, from the first read
 * to the rows on the page. The helper open starts and focuses the flow and waits for the replies,
 * so memberships and faults have to be set before it to affect the first read.
 */
import { enterShop, type Buyer } from '@/tests/fixtures/buyer';
import { spyRouter } from '@/tests/fixtures/router';
import { systemClock } from '@/utils/common/clock';
import { createUsageFlow, usageView } from '.';

const USAGE = 'GET /api/v1/me/subscription/usage';
const SUBSCRIPTION = 'GET /api/v1/me/subscription';

const router = spyRouter();
const answers = () => jest.advanceTimersByTimeAsync(0);
let buyer: Buyer;

async function open() {
  const flow = createUsageFlow({ clock: systemClock, router });
  const view = () => usageView(flow.store.get());
  flow.start();
  flow.focus();
  await answers();
  // An exclamation mark after the value stands for a danger row, so one string covers both.
  const lines = () => view().rows.map(({ label, value, danger }) => `${label} ${value}${danger ? '!' : ''}`);
  return { ...flow, view, lines };
}

const membership = () => buyer.service.state.memberships.of(buyer.member);
const useUpQuota = () => buyer.service.state.memberships.useUpQuota(buyer.member);

beforeEach(async () => {
  // The clock is fixed before the period end set below and after the past validUntil of the ended
  // plan.
  jest.useFakeTimers({ now: new Date(2026, 2, 1) });
  jest.clearAllMocks();
  buyer = await enterShop();
  membership().periodEndsAt = new Date(2026, 2, 7, 9, 5).getTime();
  membership().validUntil = new Date(2026, 5, 1, 12).getTime();
});

test('a used-up quota offers the reset at its price, and the way back from the checkout shows the new amount', async () => {
  useUpQuota();
  const flow = await open();
  expect(flow.view()).toMatchObject({ state: 'ready', kind: 'period', exhausted: true, resetLabel: '12元重置流量' });
  expect(flow.lines()).toEqual([
    '本期累计已用 150 GB',
    '可用流量 0 GB!',
    '下次自动更新 2026/03/07 09:05',
    '本期流量可用至 2026/03/07 09:05',
    '套餐到期 2026/06/01 12:00',
  ]);
  flow.openReset();
  // The second call is swallowed: one push is let through until the page has focus again.
  flow.openReset();
  expect(router.push.mock.calls).toEqual([[{ pathname: '/(app)/kelo-checkout', params: { productId: 'TRAFFIC_RESET' } }]]);

  flow.focus();
  flow.openReset();
  expect(router.push).toHaveBeenCalledTimes(2);

  membership().usedBytes = 0;
  flow.focus();
  // A new focus does not fall back to loading; the old figures stay up until the replies come.
  expect(flow.view().state).toBe('ready');
  await answers();
  expect(flow.view()).toMatchObject({ exhausted: false, resetLabel: null });
  expect(flow.lines()).toContain('可用流量 150 GB');
});

test('a reset that is not on sale has no price', async () => {
  useUpQuota();
  buyer.shop.products.forEach((product) => Object.assign(product, { salability: 'SOLD_OUT' }));
  expect((await open()).view().resetLabel).toBe('重置流量');
});

test.each([
  [new Date(2026, 1, 1).getTime(), 'expired', ['套餐到期 2026/02/01 00:00']],
  [null, 'none', []],
])('a plan that ended at %s is of the kind "%s"', async (validUntil, kind, lines) => {
  // The quota is used up here too, which shows that an ended plan offers no reset even then.
  useUpQuota();
  membership().validUntil = validUntil;
  const flow = await open();
  expect(flow.view()).toMatchObject({ kind, exhausted: false, resetLabel: null });
  expect(flow.lines()).toEqual(lines);
});

test('what the service does not tell is not taken for used up', async () => {
  // The amount is zero, yet the expected row has no exclamation mark: a zero alone does not count
  // as used up.
  const data = { quotaPolicy: 'ACCOUNT_PERIOD_QUOTA_V1', availableBytes: '0', accountUsedBytes: 12 };
  buyer.faults.set(USAGE, { body: { code: 0, msg: '', data } });
  buyer.faults.set(SUBSCRIPTION, { refuse: 'VALIDATION_FAILED' });
  expect((await open()).lines()).toEqual(['本期累计已用 统计中', '可用流量 0 GB', '本期流量可用至 —', '套餐到期 —']);
});

test('a failed read is an error only until figures have been shown', async () => {
  // A reply without data gives no usage record, and none was stored before, so the state is error.
  const mend = buyer.faults.set(USAGE, { body: { code: 0, msg: '' } });
  const flow = await open();
  expect(flow.view().state).toBe('error');
  mend();
  flow.retry();
  expect(flow.view().state).toBe('loading');
  await answers();
  const shown = flow.view();
  expect(shown).toMatchObject({ state: 'ready', kind: 'period' });

  // The pattern covers both endpoints, so neither reply brings anything and the view must equal
  // the one kept before.
  buyer.faults.set('GET /api/v1/me/*', { refuse: 'VALIDATION_FAILED' });
  flow.focus();
  await answers();
  expect(flow.view()).toEqual(shown);
});
