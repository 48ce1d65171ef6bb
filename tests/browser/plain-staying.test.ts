/*
 * Checks when a tunnel of the brand without members has to come back, stay or go. Both tests drive
 * the app through the dashboard helpers, whose expectUpOn and expectDown compare screen, engine
 * and backend, so a step passes only when the three agree. The counts of opens and requests then
 * show that the app did no more than was needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import { ORDERS, ROUTES } from '@/tools/service/plain';
import { arriveAt } from './app';
import { openPlainDashboard } from './plain-dashboard';
import { button, changeNetwork, engineState, hasOpened, until } from './tunnel';

declare const veltraneEngine: BrowserEngineControl;

void test('a tunnel that died is back after a change of network, and stays down when the backend has ended it', async (t) => {
  const app = await openPlainDashboard(t, { account: 'daily' });
  const { page, service, plain, time, part, connect, expectUpOn, expectDown } = app;
  await connect(203);
  await expectUpOn(203);
  await part('settings').click();
  await part('settings.membership').getByText(/額度：剩餘 \d+ MB/).waitFor();
  await button(page, '關閉').click();

  await time.pass(30_000);
  // Stops the tunnel in the engine and not by the app's button, so the user still wants it. The
  // change of network must then lead to a second open.
  await page.evaluate(() => veltraneEngine.stopTunnel());
  await changeNetwork(page, 'cellular');
  await time.passUntil(hasOpened(page, 2));
  await expectUpOn(203);

  plain.heartbeats.orderNext(ORDERS.disconnect('伺服器維護中'));
  const notice = page.getByRole('alert', { name: '連線已中斷' });
  await time.passUntil(notice.getByText('伺服器維護中'), 120_000);
  await notice.getByRole('button', { name: '確定' }).click();
  await expectDown();
  // Taken once everything is down, so a single heartbeat in the 70 seconds after the next change
  // of network fails the test. Opens stay at 2: the connect and the one recovery.
  const heartbeats = service.requests(ROUTES.heartbeat).length;
  await changeNetwork(page, 'wifi');
  await time.pass(70_000);
  await expectDown();
  assert.deepEqual([(await engineState(page)).opens, service.requests(ROUTES.heartbeat).length], [2, heartbeats]);
});

void test('a tunnel outlasts a reload, and a sign-out takes the tunnel down and frees its place', async (t) => {
  const { page, service, plain, part, row, presentOn, connect, expectUpOn } = await openPlainDashboard(t);
  // The engine does not tell its node, so a new start marks the first row whatever the tunnel leads to.
  await connect(201);
  await expectUpOn(201);
  await page.reload();
  await expectUpOn(201);
  // One open and one ticket in all: the reloaded page took over the running tunnel and did not
  // connect anew.
  assert.deepEqual([(await engineState(page)).opens, service.requests(ROUTES.ticket).length], [1, 1]);

  await row(202).click();
  await part('switchNode.bottom').click();
  await expectUpOn(202);

  await part('settings').click();
  await part('settings.logout').click();
  await page.getByTestId('logout.confirm').click();
  await arriveAt(page, '/login');
  await until(() => presentOn().length === 0);
  assert.deepEqual([(await engineState(page)).status, plain.sessions.all()], ['disconnected', []]);
});
