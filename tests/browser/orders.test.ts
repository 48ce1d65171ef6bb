/*
 * Plays the life of payment orders in the browser: left unpaid, resumed, paid, failed, expired,
 * applied late and listed by pages. Orders come either from the shop's own flow or straight from
 * the service's shop state, which can also move them to a stage by hand. The app learns of a
 * change when the member returns to the tab, when it is loaded again, when its timers run or when
 * a button asks. Most tests therefore change the service first, then give the app one of these
 * occasions, then read the cards and toasts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import { MINUTE } from '@/tools/service/world';
import { expectAccessible } from './accessibility';
import { arriveAt } from './app';
import { openPaymentPage, orderPlan, payOn } from './shop';
import { button, openHome, openTab } from './tunnel';

const SUCCESS = '购买成功，月付套餐已开通';

const cards = (page: Page) => page.getByTestId(/^order\./);
/**
 * Relies on the list putting the latest order first.
 */
const newest = (page: Page, label: string) => cards(page).first().getByText(label, { exact: true });
const toast = (page: Page, text: string) => page.getByRole('alert', { name: text });
const memberOf = ({ state }: LocalService) => state.accounts.named(SEEDED_MEMBER.username);

async function openOrders(page: Page): Promise<void> {
  await openTab(page, '设置');
  await button(page, '购买记录').click();
}

/** To the test's browser every tab is in sight, so the member's return from the payment page is played. */
async function comeBack(page: Page): Promise<void> {
  await page.evaluate(() => {
    for (const value of ['hidden', 'visible']) {
      // The property is put on the document itself and hides the built-in one. It must be
      // configurable, as it is defined twice in each call and a test may call this repeatedly.
      Object.defineProperty(document, 'visibilityState', { value, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }
  });
}

void test('an order left unpaid comes back after a reload, is resumed, and is paid once', async (t) => {
  const { page, service } = await openHome(t);
  // Closes the payment page without paying, which leaves the order waiting.
  await (await orderPlan(page)).close();
  await newest(page, '等待付款').waitFor();
  await expectAccessible(page);

  await page.goto(new URL('/', page.url()).href);
  // The start address was asked for, but an order still waiting for payment leads to the orders
  // instead.
  await arriveAt(page, '/kelo-orders');
  await (await openPaymentPage(page, '继续付款')).close();
  await comeBack(page);
  await payOn(await openPaymentPage(page, '继续付款'));
  await comeBack(page);
  await toast(page, SUCCESS).waitFor();
  await arriveAt(page, '/dashboard');

  await openOrders(page);
  await newest(page, '已开通').waitFor();
  // One order after three openings of the payment page: resuming takes up the old order and makes
  // no new one.
  assert.deepEqual(service.state.shop.orders().map(({ stage }) => stage), ['applied']);
});

void test('a reload after paying tells of the purchase, from the orders and from the start', async (t) => {
  const { page, service } = await openHome(t);
  for (const path of ['/kelo-orders', '/']) {
    const tab = await orderPlan(page);
    await newest(page, '等待付款').waitFor();
    // Worked out before the page leaves the app, as a path cannot be resolved against
    // `about:blank`.
    const app = new URL(path, page.url()).href;
    await page.goto('about:blank');
    // The app is not loaded while the payment happens, so it can learn of it only from the load
    // that follows.
    await payOn(tab);
    await page.goto(app);
    await toast(page, SUCCESS).waitFor();
    await arriveAt(page, '/dashboard');
  }
  assert.deepEqual(service.state.shop.orders().map(({ stage }) => stage), ['applied', 'applied']);
});

void test('an order that fails or expires says so and offers support in place of paying', async (t) => {
  const { page, service, time } = await openHome(t);
  const tab = await orderPlan(page);
  await newest(page, '等待付款').waitFor();
  await payOn(tab, '付款失败');
  await time.passUntil(newest(page, '付款失败'), 30_000);

  // The second order is put straight into the shop, and the return to the tab makes the list read
  // it.
  service.state.shop.add(memberOf(service));
  await comeBack(page);
  await newest(page, '等待付款').waitFor();
  service.passTime(16 * MINUTE);
  await button(page, '继续付款').click();
  await newest(page, '已过期').waitFor();
  // The click found the order expired, so no payment page was opened beside the app.
  assert.equal(page.context().pages().length, 1);
  assert.equal(await button(page, '继续付款').count(), 0);
  // One support link for the failed order and one for the expired one.
  assert.equal(await page.getByRole('link', { name: /^联系客服 @/ }).count(), 2);
  await expectAccessible(page);
});

void test('an order that is applied late warns against paying again, until a query by hand finds it done', async (t) => {
  const { page, service } = await openHome(t);
  const { shop } = service.state;
  await (await orderPlan(page)).close();
  const orderId = shop.orders()[0]?.orderId ?? NaN;
  await newest(page, '等待付款').waitFor();
  shop.move(orderId, 'paid');
  await comeBack(page);
  await page.getByText('原订单结果尚未完成，请勿重复付款。').waitFor();
  await newest(page, '已付款／等待开通').waitFor();

  // Setting the date fires no timers. The 6 seconds after it do, and the app then finds two
  // minutes gone and shows the message for a late order.
  await page.clock.setSystemTime((await page.evaluate(() => Date.now())) + 2 * MINUTE);
  await page.clock.fastForward(6_000);
  await page.getByText('已付款，等待开通。无需再次付款，如长时间未开通请联系客服。').waitFor();
  await expectAccessible(page);
  // The service changes silently here; the query by hand is what brings the news to the page.
  shop.move(orderId, 'applied');
  await button(page, '手动查询').click();
  await toast(page, SUCCESS).waitFor();
  await arriveAt(page, '/dashboard');
});

void test('the list is read again after a failure, grows by a second page, and gives its order numbers', async (t) => {
  const { page, service } = await openHome(t);
  service.state.shop.fill(memberOf(service), 25);
  // Fails a single time, so that the button for reading again meets a working service.
  service.faults.set('GET /api/v1/payment-orders', { status: 500, times: 1 });
  await openOrders(page);
  await button(page, '重新读取').click();
  // Of 25 orders the first page brings 20, counted from 0 to 19; the second brings the other 5, up
  // to 24, and the button for more goes away.
  await cards(page).nth(19).waitFor();
  assert.equal(await cards(page).count(), 20);
  await button(page, '加载更多').click();
  await cards(page).nth(24).waitFor();
  assert.equal(await button(page, '加载更多').count(), 0);

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await button(page, '复制单号').last().click();
  await toast(page, '单号已复制').waitFor();
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  // The clipboard must hold the full number of that same last card, since the match is exact.
  await cards(page).last().getByText(`${copied} · 支付宝`, { exact: true }).waitFor();

  await button(page, '查看套餐').click();
  await arriveAt(page, '/kelo-store');
});
