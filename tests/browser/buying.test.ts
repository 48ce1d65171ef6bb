/*
 * Follows purchases from the store through the checkout and the payment page back to the
 * dashboard, including refusals and orders left unpaid. The tests act on the page as a member
 * would, and change or read the shop, memberships and tickets in the service's state.
 * `time.passUntil` drives the waits for what follows a payment. Most tests end by checking the
 * orders, since a message on the screen does not show whether a second order was made.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { SEEDED_MEMBER } from '@/tools/service';
import { DAY } from '@/tools/service/world';
import { formatRedeemedAt } from '@/utils/plans/redeem/format';
import { expectAccessible } from './accessibility';
import { arriveAt } from './app';
import { choosePlan, openPaymentPage, openStore, payOn } from './shop';
import { badge, button, connect, connectButton, openHome, tunnelOf } from './tunnel';

/**
 * Waits for the message element to exist, but not for its text to change, and keeps the line break
 * between two sentences.
 */
const messageOf = (page: Page) => page.getByTestId('checkout.message').innerText();

void test('a plan that is bought while connected is told, brings a new ticket, and moves the end date', async (t) => {
  const { page, service, time } = await openHome(t);
  const { shop, tickets, memberships, accounts } = service.state;
  // Read before the purchase, because the new end date is reckoned from the old one and not from
  // the day of payment.
  const endedAt = Number(memberships.of(accounts.named(SEEDED_MEMBER.username)).validUntil);
  await connect(page);
  const { opens } = await tunnelOf(page, service);
  // Evaluated anew at each call: the id of the latest connection, or undefined while there is
  // none.
  const lastTicket = () => tickets.connections().at(-1)?.id;
  const firstTicket = lastTicket();

  await openStore(page);
  await button(page, '立即续购').first().waitFor();
  await expectAccessible(page);
  await choosePlan(page, 'YEARLY');
  await page.getByRole('radio', { name: '微信支付' }).click();
  await expectAccessible(page);
  await payOn(await openPaymentPage(page));
  await time.passUntil(page.getByText('购买成功，年付套餐已开通').first());
  await arriveAt(page, '/dashboard');
  assert.deepEqual(shop.orders().map(({ stage, paymentMethod }) => [stage, paymentMethod]), [['applied', 'WECHAT']]);

  // `tunnelOf` may reject while the tunnel is being replaced. That counts as "not yet", so polling
  // goes on until the number of opens has grown.
  await time.passUntil(() => tunnelOf(page, service).then((tunnel) => tunnel.opens > opens, () => false));
  assert.notEqual(lastTicket(), firstTicket);
  await badge(page, '安全连接中').waitFor();
  await openStore(page);
  // A year is 365 days on top of the old end: 10 January 2030 becomes 10 January 2031.
  await page.getByText(`有效至 ${formatRedeemedAt(new Date(endedAt + 365 * DAY).toISOString())}`).waitFor();
});

void test('a used-up quota leads from the refused connect through a reset to a connect that works', async (t) => {
  const { page, service, time } = await openHome(t);
  const { memberships, accounts, tickets } = service.state;
  memberships.useUpQuota(accounts.named(SEEDED_MEMBER.username));
  // The quota was changed on the service alone; the reload makes the app fetch it.
  await page.reload();
  await page.getByText('0 GB', { exact: true }).waitFor();
  await connectButton(page).click();
  await button(page, '12元重置流量').click();
  // The tap on connect must lead to the offer without a connection having been made.
  assert.deepEqual(tickets.connections(), []);

  await button(page, '确认购买').click();
  await page.getByRole('dialog', { name: '再次确认购买' }).getByText('恢复当期可用 150 GB').waitFor();
  await expectAccessible(page);
  await payOn(await openPaymentPage(page));
  await time.passUntil(page.getByText('流量重置完成').first());
  await arriveAt(page, '/dashboard');
  await page.getByText('150 GB', { exact: true }).waitFor();
  await connect(page);
  await tunnelOf(page, service);
});

void test("a provider's error leaves an order that is paid from the checkout", async (t) => {
  const { page, service, time } = await openHome(t);
  const { shop } = service.state;
  // The creation fails, but its order stays open at the service. This is what lets the message
  // offer to go on paying.
  shop.failNextCreate({ errorCode: 'PAYMENT_PROVIDER_REJECTED', providerErrorCode: '131', leaves: 'open' });
  await openStore(page);
  await choosePlan(page);
  await button(page, '确认并付款').click();
  assert.equal(await messageOf(page), '付款服务暂时无法使用，请稍后再试。\n原订单可继续付款。');
  await expectAccessible(page);

  await payOn(await openPaymentPage(page, '继续付款'));
  await time.passUntil(page.getByText('购买成功，月付套餐已开通').first());
  // A single applied order shows that the payment went to the one left behind, and that no second
  // was created.
  assert.deepEqual(shop.orders().map(({ stage }) => stage), ['applied']);
});

void test('a refused method is no doubt, and a purchase of before does not pass for a new one', async (t) => {
  const { page, service } = await openHome(t);
  const { shop } = service.state;
  // With `times: 1` only the first creation is refused, so the other method can succeed.
  service.faults.set('POST /api/v1/payment-orders', { refuse: 'PAYMENT_METHOD_UNAVAILABLE', times: 1 });
  await openStore(page);
  await choosePlan(page);
  await button(page, '确认并付款').click();
  assert.equal(await messageOf(page), '该支付方式暂不可用，请选择其他支付方式。');
  await page.getByRole('radio', { name: '微信支付' }).click();
  // Closed without paying, which leaves an open order for the next steps.
  await (await openPaymentPage(page)).close();
  await button(page, '继续付款').waitFor();
  await button(page, '返回').click();
  await arriveAt(page, '/kelo-store');

  // The payment arrives while the member is back in the store, so the app has to discover it at
  // the next attempt to buy.
  shop.pay(shop.orders()[0]?.orderId ?? NaN);
  await choosePlan(page);
  await page.getByRole('radio', { name: '微信支付' }).click();
  // The wait starts before the click, so that an alert shown briefly is not missed.
  const told = page.getByRole('alert', { name: /^月付套餐已于 .* 开通，本次未重复下单$/ }).waitFor();
  await Promise.all([told, button(page, '确认并付款').click()]);
  await arriveAt(page, '/dashboard');
  assert.equal(shop.orders().length, 1);
});

void test('the limit of open orders leads to them, and purchases that are switched off close the store', async (t) => {
  const { page, service } = await openHome(t);
  const { shop, accounts } = service.state;
  shop.config.maxOpenOrders = 1;
  // With a limit of one, this order already fills it, and the purchase below must be refused.
  shop.add(accounts.named(SEEDED_MEMBER.username));
  await openStore(page);
  await choosePlan(page, 'YEARLY');
  await button(page, '确认并付款').click();
  const refusal = await messageOf(page);
  assert.match(refusal, /^最多可同时保留1笔待付款订单.*最近到期：\d{4}\//);
  await button(page, '查看购买记录').click();
  await button(page, '继续付款').waitFor();
  // The purchase records repeat the refusal. The filter passes over a copy in a screen that is
  // hidden but still in the document.
  await page.getByText(refusal).filter({ visible: true }).waitFor();

  // Switched off only after the checkout has offered its button, so the tap below meets a setting
  // the page does not know yet.
  shop.config.purchaseEnabled = false;
  await button(page, '返回').click();
  await button(page, '确认并付款').click();
  await page.getByText(/^购买功能暂未开放。/).waitFor();
  // `count` does not wait, so the message above has to appear first.
  assert.equal(await page.getByRole('radio', { disabled: true }).count(), 2);
  assert.equal(await button(page, '确认并付款').count(), 0);
  await button(page, '返回').click();
  await page.getByText('购买暂不开放').waitFor();
  assert.equal(await page.getByText(/立即续购|会员套餐/).count(), 0);
  assert.equal(shop.orders().length, 1);
});
