/*
 * Takes a member through connecting, reloading, picking a node, failing and signing out, on the
 * real screens over a simulated engine. Taps go through the page, while disturbances come either
 * from faults at the service or from `veltraneEngine` inside the page. What the screen says is
 * then checked against the engine's state and the requests that the service recorded. `signIn`
 * comes before the taps on connect, and faults are set before the tap that should meet them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page, Request } from 'playwright-core';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import { NODES_ROUTE } from '@/tools/service/nodes';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { arriveAt, openApp, signIn } from './app';
import { button, connectButton, disconnectButton, engineState, expectMovingTraffic } from './tunnel';

/**
 * Exists in the page and not in the test's process, so it can be used only inside `page.evaluate`.
 */
declare const veltraneEngine: BrowserEngineControl;

/**
 * Decimal, so 150 * GB is 150,000,000,000 bytes.
 */
const GB = 1_000_000_000;

/**
 * Asks the engine itself, so that a label on the screen cannot hide a tunnel in another state.
 */
const engineStatus = async (page: Page) => (await engineState(page)).status;
const membershipOf = ({ state }: LocalService) => state.memberships.of(state.accounts.named(SEEDED_MEMBER.username));

void test('a member connects, loads the app again beside the running tunnel, and disconnects', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  await connectButton(page).click();
  await page.getByText('安全连接中').waitFor();
  // The fallback text keeps the type a string, and makes the next wait fail if no tunnel is
  // running.
  const nodeName = await page.evaluate(() => veltraneEngine.state().running?.nodeName ?? 'no node');
  await page.getByRole('button', { name: '选择服务器 · 智能选择' }).getByText(nodeName).waitFor();
  // Passes from 00:00:02 on. The first two seconds are excluded, so the clock must be seen to
  // move.
  await page.getByText(/^00:00:(?!0[01])\d\d$/).waitFor();
  await expectMovingTraffic(page);
  assert.equal(service.state.tickets.connections().length, 1);

  await page.reload();
  await page.getByText('安全连接中').waitFor();
  await expectMovingTraffic(page);
  // Still one request after the reload: the app took up the running tunnel and asked for no new
  // ticket.
  assert.equal(service.requests(TICKET_ROUTE).length, 1);
  await disconnectButton(page).click();
  await page.getByText('未连接').waitFor();
  await connectButton(page).waitFor();
  assert.equal(await engineStatus(page), 'disconnected');
});

void test('the home page is drawn while nobody answers', async (t) => {
  const { page, visit } = await openApp(t);
  await signIn(page);
  // Leaves the app while its session stays stored, so that the next start happens entirely under
  // the route below.
  await page.goto('about:blank');
  // The requests are kept to ask them at the end: `failure()` is null for one that has not failed.
  // The expected `[null]` thus also proves that at least one request was held.
  const unanswered: Request[] = [];
  await page.route('**/@host/**', (route) => void unanswered.push(route.request()));
  // The wait for the request starts together with the visit, as the request may go out before the
  // visit returns.
  await Promise.all([page.waitForRequest(/version-check/), visit('/')]);
  await page.getByText('未连接').waitFor();
  // Nor has the app waited until it gave a request up.
  assert.deepEqual([...new Set(unanswered.map((request) => request.failure()))], [null]);
});

void test('a member changes the routing mode, and sees the tunnel end when the system ends it', async (t) => {
  const { page } = await openApp(t);
  await signIn(page);
  await page.getByText('设置', { exact: true }).click();
  await page.getByText('连接模式').click();
  await page.getByRole('radio', { name: /^智能/ }).click();
  await page.getByRole('button', { name: '返回设置' }).click();
  await page.getByText('首页', { exact: true }).click();
  await connectButton(page).click();
  await page.getByText('安全连接中').waitFor();
  // While connected, the settings name the mode that the tunnel was built with.
  await page.getByText('设置', { exact: true }).click();
  await page.getByText('智能模式').waitFor();

  await page.getByText('首页', { exact: true }).click();
  // Ends the tunnel from the engine's side, without the app's button. The screen must follow by
  // itself.
  await page.evaluate(() => veltraneEngine.stopTunnel('revoked'));
  await page.getByText('未连接').waitFor();
  await connectButton(page).waitFor();
});

void test('a member finds the nodes again after a failure, and connects to the one that he picks', async (t) => {
  const { page, service } = await openApp(t);
  const revive = service.faults.set(NODES_ROUTE, { status: 404, body: 'gone' });
  await signIn(page);
  await page.getByText('服务器', { exact: true }).click();
  await page.getByText('节点加载失败，请检查网络后重试').waitFor();
  // Lifted before the retry, which would otherwise meet the same failure.
  revive();
  await page.getByRole('button', { name: '重试' }).click();
  await page.getByText('新加坡 01').click();
  await page.getByText('首页', { exact: true }).click();
  await connectButton(page).click();
  await page.getByText('当前连接 · 新加坡').waitFor();
  await page.getByText('203.0.113.15').waitFor();
  // The screen could name the chosen node while another one runs, so the engine has the last word.
  assert.equal(await page.evaluate(() => veltraneEngine.state().running?.nodeName), '新加坡 01');
});

void test('whatever keeps a member from connecting, he is told, and can try again', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  // Returns a function, so the fault is set when its case has its turn and not while the list is
  // built.
  const refuse = (refuse: string) => () => void service.faults.set(TICKET_ROUTE, { refuse });
  const failures: [toast: string, upset: () => unknown][] = [
    ['会员连接失败，请稍后重试', refuse('NOT_FOUND')],
    ['当前版本过旧，暂时无法连接', refuse('APP_VERSION_TOO_OLD')],
    ['同时在线的设备已达上限', refuse('CONCURRENT_CONNECTION_LIMIT')],
    ['连接需要您的授权', () => page.evaluate(() => veltraneEngine.consent('denied'))],
    [
      '会员连接失败，请稍后重试',
      () => page.evaluate(() => veltraneEngine.play('boxOpen', { works: true, fails: 'sing_box_dial_error' })),
    ],
  ];
  // In each case the member must see the reason, get the connect button back and have no tunnel.
  // What was upset is then undone, so the cases do not affect one another.
  for (const [toast, upset] of failures) {
    await upset();
    await connectButton(page).click();
    await page.getByRole('alert').filter({ hasText: toast }).waitFor();
    await connectButton(page).waitFor();
    assert.equal(await engineStatus(page), 'disconnected');
    service.faults.clear();
    // The reset comes first and the consent after it, so the next case starts with permission
    // granted.
    await page.evaluate(() => (veltraneEngine.reset(), veltraneEngine.consent('granted')));
    // The old toast must be gone, or it could pass for that of a later case: the first and the
    // last expect the same text.
    await page.getByRole('alert').waitFor({ state: 'detached' });
  }
  await connectButton(page).click();
  await page.getByText('安全连接中').waitFor();
});

void test('a member whose traffic is used up is told before anything else', async (t) => {
  const { page, service } = await openApp(t);
  // Set before the sign-in, so the dashboard finds the quota already used up.
  membershipOf(service).usedBytes = 150 * GB;
  await signIn(page);
  await page.getByText('本期流量已用完', { exact: true }).waitFor();
  await connectButton(page).click();
  await arriveAt(page, '/kelo-usage');
  // A toast that the usage screen covers would not take the tap.
  await page.getByText('购买流量重置包可恢复当期流量').click();
  // The app decided without asking for a ticket, and the engine was not left running.
  assert.equal(service.requests(TICKET_ROUTE).length, 0);
  assert.equal(await engineStatus(page), 'disconnected');
  // Once there is quota again, the same button must connect without a reload.
  membershipOf(service).usedBytes = 0;
  await button(page, '返回').click();
  await connectButton(page).click();
  await page.getByText('安全连接中').waitFor();
});

void test('a member who connects too often is told how long to wait', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  // The first tap meets the refusal and shows the general message; the second is told the wait.
  // The pattern below accepts any number of seconds, because the 40 may have counted down by then.
  const data = { reason: 'rate_limited', retryAfterSeconds: 40 };
  service.faults.set(TICKET_ROUTE, { refuse: 'BACKEND_TEMPORARY_FAILURE', data });
  await connectButton(page).click();
  await page.getByRole('alert').filter({ hasText: '会员连接失败，请稍后重试' }).waitFor();
  await connectButton(page).click();
  await page.getByText(/请求过于频繁 · 请等待 \d+ 秒后再试/).waitFor();
  await connectButton(page).waitFor();
  assert.equal(await engineStatus(page), 'disconnected');
});

void test('a sign-out during a connect ends with the tunnel down', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  await connectButton(page).waitFor();
  // A slow opening of eight seconds leaves time to walk to the sign-out while the connect is still
  // under way.
  await page.evaluate(() => veltraneEngine.conditions({ openMs: 8_000 }));
  await connectButton(page).click();
  await page.getByText('设置', { exact: true }).click();
  await page.getByText('账号与装置').click();
  await page.getByText('退出登录').click();
  // Guards the test itself: had the tunnel opened or failed by now, the sign-out would no longer
  // fall within a connect.
  assert.equal(await engineStatus(page), 'connecting');
  await page.getByTestId('logout.confirm').click();
  await arriveAt(page, '/login');
  // Read once and without waiting: the tunnel must already be down when the login page appears.
  assert.equal(await engineStatus(page), 'disconnected');
  assert.equal(service.state.tickets.connections().length, 0);
});
