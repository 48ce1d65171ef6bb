/*
 * Plays the protocol test card of the settings, which needs the engine for itself and so has to
 * interrupt a running connection. The helpers lead to the card and back to the home page, and
 * answer the question that guards the interruption. The tests compare what the card shows with the
 * engine's own status and its count of opens, which reveals a tunnel that was opened or replaced
 * unseen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import { TICKET_PATH } from '@/tools/service/tickets';
import { expectAccessible } from './accessibility';
import { badge, button, connect, connectButton, engineState, openHome, openTab, tunnelOf, until } from './tunnel';

declare const veltraneEngine: BrowserEngineControl;

const part = (page: Page, name: string) => page.getByTestId(`dashboard.isolatedProtocolTestPanel.${name}`);
/**
 * Counts the sites of one protocol's row that show exactly this status; count does not wait, so
 * call it once the result is in.
 */
const sitesOf = (page: Page, protocol: string, status: string) =>
  part(page, `row.${protocol}`).getByText(status, { exact: true }).count();

/** Resolves once the card knows what the node offers. */
async function openCard(page: Page): Promise<void> {
  await openTab(page, '设置');
  await button(page, '网络检测').click();
  await button(page, '展開協議測試工具').click();
  await part(page, 'row.vless-fb').getByText('此節點未配置此協議').waitFor();
}

async function goHome(page: Page): Promise<void> {
  await page.getByRole('button', { name: '返回', exact: true }).click();
  await openTab(page, '首页');
}

function answer(page: Page, choice: '取消' | '确定'): Promise<void> {
  const question = page.getByRole('alertdialog', { name: '测试会中断当前连接，是否继续？' });
  return question.getByRole('button', { name: choice }).click();
}

void test('a member tests a good leg and a dead one in place of his connection, and gets it back', async (t) => {
  const { page, service, time } = await openHome(t);
  await connect(page);
  const { opens } = await tunnelOf(page, service);
  let tickets = 0;
  // Listens only after the connect, so the connection's own ticket is not in the count.
  page.on('request', (request) => void (request.url().endsWith(TICKET_PATH) && tickets++));
  await openCard(page);
  assert.ok(await part(page, 'row.vless-fb.button').isDisabled());

  await button(page, '測試 Hysteria2').click();
  await answer(page, '取消');
  await time.pass(5_000);
  // However often the connection's clock has redrawn the page.
  assert.equal(tickets, 1);
  // A declined question must leave the same tunnel up: still connected, with no open added.
  const untouched = await engineState(page);
  assert.deepEqual([untouched.status, untouched.opens], ['connected', opens]);

  // Gives the Trojan leg an error and leaves the others alone. Hysteria2 then passes as 1/1, and
  // Trojan adds a test without a pass, which makes 1/2.
  await page.evaluate(() => veltraneEngine.testLegs({ trojan: 'context deadline exceeded' }));
  await button(page, '測試 Hysteria2').click();
  await answer(page, '确定');
  await time.passUntil(page.getByText('1/1 通過'));
  assert.equal(await sitesOf(page, 'hysteria2', '正常'), 9);

  // Nothing is left to interrupt, so there is no question.
  await button(page, '測試 Trojan').click();
  await time.passUntil(page.getByText('1/2 通過'));
  assert.equal(await sitesOf(page, 'trojan', '失敗'), 9);
  assert.equal((await engineState(page)).status, 'disconnected');
  await expectAccessible(page);

  await button(page, '重新连接').click();
  await until(async () => (await engineState(page)).status === 'connected');
  assert.equal(await part(page, 'reconnect').count(), 0);
  await goHome(page);
  await badge(page, '安全连接中').waitFor();
  // The home page must name the node that the engine really runs after the reconnect.
  const { running } = await engineState(page);
  await button(page, /^选择服务器/).getByText(String(running?.nodeName)).waitFor();
});

void test('a test that is left behind keeps the tunnel to itself, and ends with engine and home page down', async (t) => {
  const { page, time } = await openHome(t);
  await connect(page);
  await openCard(page);
  // Holds the test's open back for 15 seconds, so that it is still building its tunnel when the
  // user goes home and taps connect.
  await page.evaluate(() => veltraneEngine.playNext('boxOpen', { delayMs: 15_000 }));
  await button(page, '測試 Reality').click();
  await answer(page, '确定');
  await part(page, 'row.vless-reality.phase').getByText('建立隧道...').waitFor();

  await goHome(page);
  await connectButton(page).click();
  await time.pass(30_000);
  const { status, opens } = await engineState(page);
  // The two opens are the first connect and the test. A third would mean that the tap on the home
  // page had got through while the test held the engine.
  assert.deepEqual([status, opens], ['disconnected', 2]);
  // With the test over, an ordinary connect must work again.
  await connect(page);
});
