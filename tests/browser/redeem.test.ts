/*
 * Walks through codes, traffic records and order history as a member sees them. The first two
 * tests begin with a new account and follow a code from refusal or lost answer to its traffic; the
 * third begins with a member whose shop has been filled beforehand. Since the screens replace or
 * stack upon each other, the taps on back buttons also check where each one leads.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { SEEDED_MEMBER } from '@/tools/service';
import { expectAccessible } from './accessibility';
import { NEWCOMER } from './account';
import { arriveAt, openApp, signIn } from './app';
import { redeem } from './shop';

/**
 * The exact name matters, as Playwright otherwise accepts any button whose name merely contains
 * it.
 */
const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
/**
 * Waits until an element with this test ID contains the text, so a longer line still matches. More
 * than one match is an error.
 */
const see = (page: Page, testID: string, text: string | RegExp) =>
  page.getByTestId(testID).filter({ hasText: text }).waitFor();

async function seeRefusal(page: Page, code: string, reason: string): Promise<void> {
  await redeem(page, code);
  await page.getByRole('alert').filter({ hasText: `失败原因：${reason}` }).waitFor();
}

void test('a new member redeems a code, and finds its traffic in the records and on the home page', async (t) => {
  const { page } = await openApp(t, { prepare: ({ state }) => void state.accounts.add(NEWCOMER) });
  await signIn(page, NEWCOMER);
  await see(page, 'keloHome.freeTraffic.recordsEntry', '0 MB');
  await tap(page, '输入序号');
  await seeRefusal(page, 'NOSUCHCODE', '序号不存在或输入有误');
  await seeRefusal(page, 'SPRING2025', '此序号已过期');
  await expectAccessible(page);

  // Typed in small letters and with a space, yet the record below must read FREE1G.
  await redeem(page, 'free 1g');
  await page.getByText('约 7 天').waitFor();
  // An accepted code leaves the field empty, ready for the next one.
  assert.equal(await page.getByRole('textbox', { name: '序号' }).inputValue(), '');
  await expectAccessible(page);
  await tap(page, '查看兑换记录');
  await see(page, 'redeem.record', /FREE1G使用中获得 1\.0GB ｜ 有效 约 7 天/);
  await see(page, 'redeem.freeTraffic', '1.0 GB有效中');
  await expectAccessible(page);

  // The two screens take each other's place, so that the home page is always one step back.
  await tap(page, '输入序号');
  await seeRefusal(page, 'FREE1G', '此设备的兑换次数已达上限');
  await redeem(page, 'FREE5GB');
  await tap(page, '回到首页');
  await arriveAt(page, '/dashboard');
  // 1 GB from FREE1G and 5 GB from FREE5GB; the refused second try of FREE1G adds nothing.
  await see(page, 'keloHome.freeTraffic.recordsEntry', '6.0 GB');
  await tap(page, '查看领取记录');
  await see(page, 'redeem.record', 'FREE5GB');
});

void test('a code whose answer was lost is no failure, and the next try tells of its traffic', async (t) => {
  const { page, service } = await openApp(t, { prepare: ({ state }) => void state.accounts.add(NEWCOMER) });
  await signIn(page, NEWCOMER);
  await tap(page, '输入序号');
  // The fault strikes after the service has done its work: the code is redeemed, but the app gets
  // a 502. It happens once, so the next try is answered.
  service.faults.set('POST /api/v1/member/redeem', { status: 502, after: true, times: 1 });
  // With the records failing as well, the app cannot look up what became of the code and has to
  // call the result unconfirmed. The returned function lifts this fault.
  const mendRecords = service.faults.set('GET /api/v1/member/redeem/records', { status: 500 });
  await redeem(page, 'FREE5GB');
  await page.getByText('兑换结果待确认').waitFor();
  assert.equal(await page.getByText(/兑换失败/).count(), 0);
  await expectAccessible(page);
  mendRecords();
  await redeem(page, 'FREE5GB');
  await page.getByText('约 30 天').waitFor();
});

void test("a member with a plan sees this period's traffic, and the history behind his orders", async (t) => {
  const { page } = await openApp(t, {
    prepare: ({ state }) => void state.shop.fill(state.accounts.named(SEEDED_MEMBER.username), 21),
  });
  await signIn(page);
  await tap(page, '查看流量记录');
  await see(page, 'usage.used', '42.5 GB');
  await see(page, 'usage.available', '107.5 GB');
  await expectAccessible(page);
  await tap(page, '返回');

  await page.getByRole('tab', { name: '设置' }).click();
  await tap(page, '购买记录');
  await tap(page, '权益历程');
  const grants = page.getByTestId('history.grant');
  await grants.first().waitFor();
  // The first page holds 20 grants and the next brings 2 more, after which the button to load more
  // must be gone.
  assert.equal(await grants.count(), 20);
  await expectAccessible(page);
  await tap(page, '加载更多');
  await see(page, 'history.grant', '人工发放 · 会员');
  assert.equal(await grants.count(), 22);
  assert.equal(await page.getByRole('button', { name: '加载更多' }).count(), 0);

  await grants.first().getByRole('button', { name: '查看原订单' }).click();
  await arriveAt(page, '/kelo-orders');
  // One step back from the orders leads to the home page, not to the history the user came from.
  await tap(page, '返回');
  await arriveAt(page, '/dashboard');
});
