/*
 * Tests the history flow and its cards together against a fake service, with faults set on the
 * history route to shape the replies. The first test follows paging through failures and a
 * shifting list; the others send one entry and check the words of its card. Timers are faked, so
 * open and settle have to move the time on before the store is read.
 */
import { enterShop, settle, type Buyer } from '@/tests/fixtures/buyer';
import { spyRouter } from '@/tests/fixtures/router';
import { systemClock } from '@/utils/common/clock';
import { createHistoryFlow, historyCard } from '.';

const HISTORY = 'GET /api/v1/me/subscription/history';
/**
 * Built from local time, so the cards read 09:05 in whatever time zone the tests run. Month 2 is
 * March.
 */
const AT = new Date(2026, 2, 7, 9, 5).toISOString();

const router = spyRouter();
let buyer: Buyer;

async function open() {
  const flow = createHistoryFlow({ clock: systemClock, router });
  flow.start();
  // Lets the load begun by start finish, so callers get a flow that has left the loading state.
  await jest.advanceTimersByTimeAsync(0);
  return flow;
}

/** The card of an entry that the service words so. */
async function cardOf(entry: object) {
  // The null item comes along in each reply to show that an unreadable entry is dropped and does
  // not spoil the page.
  buyer.faults.set(HISTORY, { body: { code: 0, msg: '', data: { items: [null, { grantId: 7, ...entry }] } } });
  const [card] = (await open()).store.get().entries.map((one) => historyCard(one, () => {}));
  return card && { ...card, rows: card.rows.map(({ label, value }) => `${label} ${value}`) };
}

beforeEach(async () => {
  jest.useFakeTimers();
  buyer = await enterShop();
});

test('failed pages can be asked for again, and an entry that moved to the next page is listed once', async () => {
  buyer.shop.fill(buyer.member, 25);
  // A good code with null data has no list, so the page counts as failed. The fault holds for one
  // request only, and the next try succeeds.
  const refuseOnce = () => buyer.faults.set(HISTORY, { body: { code: 0, msg: '', data: null }, times: 1 });
  refuseOnce();
  const { store, loadHistory, loadMoreHistory } = await open();
  expect(store.get().state).toBe('error');
  await settle(loadHistory());
  const firstPage = store.get();
  expect(firstPage.entries).toHaveLength(20);

  refuseOnce();
  await settle(loadMoreHistory());
  // After a failed page the state equals the first page again, with the cursor kept and
  // loadingMore back to false.
  expect(store.get()).toEqual(firstPage);

  // Taken before the extra grant, which belongs on the first page and must not show up when more
  // is loaded.
  const grantIds = buyer.service.state.memberships.of(buyer.member).history.map(({ grantId }) => grantId);
  buyer.shop.fill(buyer.member, 1);
  await settle(Promise.all([loadMoreHistory(), loadMoreHistory()]));
  // This call finds no cursor and sends nothing. So the 4 requests are two for the first page and
  // two for the next, one of each refused, with the double call counting once.
  await settle(loadMoreHistory());
  expect(store.get().entries.map(({ grantId }) => grantId)).toEqual(grantIds);
  expect(buyer.service.received(HISTORY)).toHaveLength(4);
});

const payment = { amount: '30', currencyCode: 'CNY', paymentMethod: 'WECHAT', paidAt: AT };

test('a purchase tells what was paid, and leads to its order', async () => {
  // Duration and end date are left out on purpose, so their rows must show a dash.
  const entry = { sourceType: 'PURCHASE', productId: 'YEARLY', status: 'APPLIED', grantedAt: AT, payment };
  expect(await cardOf(entry)).toEqual({
    key: '7',
    title: '购买 · 年付套餐',
    revoked: false,
    statusLabel: '已生效',
    rows: [
      '增加有效期 —',
      '实际开通时间 2026/03/07 09:05',
      '变更后到期 —',
      '金额 30.00 CNY',
      '支付方式 微信支付',
      '付款时间 2026/03/07 09:05',
    ],
    onOpenOrder: expect.any(Function),
  });
});

test.each([
  [{ sourceType: 'MANUAL', status: 'REVOKED' }, { title: '人工发放 · 会员', statusLabel: '已撤销', revoked: true }],
  [{ sourceType: 'GIFT', status: 'PENDING' }, { title: 'GIFT · 会员', statusLabel: 'PENDING', revoked: false }],
])('the grant %j has no product, payment or order', async (entry, words) => {
  // Product and payment are sent with these grants as well, so the three rows prove that the
  // source decides, not the data.
  const rows = ['增加有效期 —', '实际开通时间 —', '变更后到期 —'];
  expect(await cardOf({ ...entry, productId: 'YEARLY', payment })).toEqual({ key: '7', ...words, rows });
});

// The cases cover each unit, a count on either side of a whole year and a whole day, the minimum
// of one hour, and a unit the card does not know.
test.each([
  [24, 'CALENDAR_MONTH', '2年'],
  [18, 'CALENDAR_MONTH', '18个月'],
  [30, 'DAY', '30天'],
  [86_400, 'SECOND', '1天'],
  [90_000, 'SECOND', '25小时'],
  [1_000, 'SECOND', '1小时'],
  [3, 'WEEK', '3 WEEK'],
])('%d of %s read %s', async (count, unit, text) => {
  expect((await cardOf({ duration: { unit, count } }))?.rows).toContain(`增加有效期 ${text}`);
});
