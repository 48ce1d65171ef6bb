/*
 * Tests how a connected session lives through changes of network, tickets that expire or are
 * withdrawn, and tunnels that fail their self-check. Each test connects and starts followPage, so
 * that the badges and toasts shown from then on can be judged at the end. The cause is set on the
 * engine in the page or on the service, and the test's own clock is moved on until the result
 * shows. The count of openings then tells one reconnect from a needless second one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import type { LocalService } from '@/tools/service';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { asRecord } from '@/utils/common/check';
import { expectAccessible } from './accessibility';
import {
  badge,
  button,
  changeNetwork,
  connect,
  engineState,
  expectMovingTraffic,
  followPage,
  hasOpened,
  openHome,
  slowNextOpen,
  tunnelOf,
  until,
} from './tunnel';

declare const veltraneEngine: BrowserEngineControl;

const errorPage = (page: Page) => page.getByRole('heading', { name: '连接失败' });
/**
 * Gives a function rather than an answer, because passUntil has to ask again as time goes on.
 */
const isDown = (page: Page) => async () => (await engineState(page)).status === 'disconnected';
/**
 * One entry for each report, undefined where its system information is not a record or has no
 * status.
 */
const reportedStatuses = ({ state }: LocalService) =>
  state.reports.logReports.map(({ report }) => asRecord(report['systemInfo'])?.['vpnStatus']);

void test('the tunnel follows the phone from Wi-Fi to cellular', async (t) => {
  const { page, service, time } = await openHome(t);
  await changeNetwork(page, 'wifi');
  await connect(page);
  // Holds node, address and number of openings. Comparing it later with only opens replaced proves
  // that the member stayed on the same node.
  const before = await tunnelOf(page, service);
  const shown = await followPage(page);

  await changeNetwork(page, 'cellular');
  await time.passUntil(hasOpened(page, 2), 10_000);
  // Time for a superfluous third opening to happen, which the exact count below would reveal.
  await time.pass(10_000);
  assert.deepEqual(await tunnelOf(page, service), { ...before, opens: 2 });
  await expectMovingTraffic(page);
  assert.deepEqual(await shown(), { badges: ['安全连接中'], toasts: [] });
});

void test('a reconnect without a network gives up, and the tunnel comes back with the network', async (t) => {
  const { page, service, time } = await openHome(t);
  await changeNetwork(page, 'wifi');
  await connect(page);
  const before = await tunnelOf(page, service);
  const shown = await followPage(page);

  service.faults.set('/*', { transport: 'dns' });
  // Both changes are made in one call, so the app gets no turn between them and the network is
  // already gone when its reconnect gets going.
  await page.evaluate(() => {
    veltraneEngine.network({ type: 'cellular' });
    veltraneEngine.network({ type: 'none', isConnected: false });
  });
  await time.passUntil(isDown(page));
  await errorPage(page).waitFor();
  await expectAccessible(page);
  await page.getByText('当前服务器').locator('..').getByText(before.node).waitFor();
  // The count must stand still for ten seconds, which shows that the app has given up and is not
  // asking on behind the error page.
  const asked = service.requests(TICKET_ROUTE).length;
  await time.pass(10_000);
  assert.equal(service.requests(TICKET_ROUTE).length, asked);
  assert.ok(await errorPage(page).isVisible());

  service.faults.clear();
  await changeNetwork(page, 'cellular');
  await time.passUntil(badge(page, '安全连接中'), 10_000);
  assert.equal(await errorPage(page).count(), 0);
  // Two openings in all: the reconnect that failed never got as far as a tunnel.
  assert.deepEqual(await tunnelOf(page, service), { ...before, opens: 2 });
  await expectMovingTraffic(page);
  assert.deepEqual((await shown()).toasts, ['会员重连失败，请重新连接']);
});

void test('a short ticket is renewed in time, again and again, and the member notices nothing', async (t) => {
  const { page, service, time } = await openHome(t);
  // Set before connecting, so that it holds for the first ticket too.
  service.state.tickets.terms.lifeMs = 130_000;
  await connect(page);
  const before = await tunnelOf(page, service);
  const shown = await followPage(page);

  // The third opening needs two renewals. Two tickets used to their end would last 260 seconds, so
  // the limit of 150 is kept only if the app renews well ahead of time.
  await time.passUntil(hasOpened(page, 3), 150_000);
  assert.deepEqual(await tunnelOf(page, service), { ...before, opens: 3 });
  assert.equal(await page.evaluate(() => veltraneEngine.expiredTicketMs()), 0);
  await expectMovingTraffic(page);
  assert.deepEqual(await shown(), { badges: ['安全连接中'], toasts: [] });
});

void test('a line that turns the member away is shown as down, and recovers with a new ticket', async (t) => {
  const { page, service, time } = await openHome(t);
  await connect(page);
  const before = await tunnelOf(page, service);
  // A young ticket's denials are not held against its node.
  await time.pass(30_000);
  const shown = await followPage(page);

  // Stretches the coming reconnect, so that its badge stays long enough to be seen and checked.
  await slowNextOpen(page);
  service.state.tickets.withdraw();
  const notice = page.getByText('当前线路暂时无法使用 · 可切换节点或断开后重试');
  await time.passUntil(notice, 15_000);
  await expectAccessible(page);
  await time.passUntil(badge(page, '连接中'), 15_000);
  await expectAccessible(page);
  await time.passUntil(badge(page, '安全连接中'));
  assert.equal(await notice.count(), 0);
  assert.deepEqual(await tunnelOf(page, service), { ...before, opens: 2 });
  await expectMovingTraffic(page);
  assert.deepEqual(await shown(), { badges: ['安全连接中', '当前线路不可用', '连接中', '安全连接中'], toasts: [] });
});

void test('a tunnel that fails its self-check is healed', async (t) => {
  const { page, service, time } = await openHome(t);
  await page.evaluate(() => veltraneEngine.connections('broken', 'ok'));
  await connect(page);
  const before = await tunnelOf(page, service);
  const shown = await followPage(page);

  await time.passUntil(hasOpened(page, 2));
  // Longer than it takes to find a tunnel broken.
  await time.pass(30_000);
  assert.deepEqual(await tunnelOf(page, service), { ...before, opens: 2 });
  await expectMovingTraffic(page);
  // The clock leaps a second at a time, so the gap between the tunnels may seem long enough to be shown.
  const { badges, toasts } = await shown();
  assert.deepEqual([badges.at(-1), toasts], ['安全连接中', []]);
});

void test('the third broken self-check ends the session, and the error page starts a new one', async (t) => {
  const { page, service, time } = await openHome(t);
  // Each word is the fate of one opening, in order. Three broken tunnels end the session, and the
  // fourth, opened from the error page, works.
  await page.evaluate(() => veltraneEngine.connections('broken', 'broken', 'broken', 'ok'));
  await connect(page);
  const shown = await followPage(page);

  await time.passUntil(errorPage(page), 120_000);
  // Lets ten more seconds go by to show that no fourth tunnel is opened unasked.
  await time.pass(10_000);
  await until(() => reportedStatuses(service).includes('vpn413_unhealed:android'));
  const { status, opens } = await engineState(page);
  assert.deepEqual({ status, opens }, { status: 'disconnected', opens: 3 });
  assert.deepEqual((await shown()).toasts, ['连接异常，已断开，请重新连接']);

  await button(page, '重新连接').click();
  await badge(page, '安全连接中').waitFor();
  assert.equal((await tunnelOf(page, service)).opens, 4);
});
