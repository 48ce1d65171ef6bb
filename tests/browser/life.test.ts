import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fillRegistration, NEWCOMER, openDevices, pasteCode } from './account';
import { arriveAt } from './app';
import { orderPlan, payOn, redeem } from './shop';
import { dismissAlert, openLogs, reportsOf } from './support';
import {
  badge,
  button,
  changeNetwork,
  connect,
  connectButton,
  engineState,
  expectMovingTraffic,
  hasOpened,
  openSteered,
  openTab,
  tunnelOf,
  until,
} from './tunnel';

const CHOSEN = { node: '英国 01', address: '203.0.113.20' };

// The app is never loaded again, so each step meets whatever the steps before it have left behind.
void test("a member's whole life, from registering to signing out", async (t) => {
  const { page, service, time } = await openSteered(t);
  const { accounts, devices, mailbox, memberships, shop, tickets } = service.state;
  const account = () => accounts.named(NEWCOMER.username);
  const membership = () => memberships.of(account());
  const ownDevices = () => devices.all.filter((device) => device.account === account());
  const freeTraffic = page.getByTestId('keloHome.freeTraffic.recordsEntry');

  /** The tunnel comes up once more on the chosen node, and the service knows of this one connection only. */
  async function expectRebuilt(opens: number): Promise<void> {
    await time.passUntil(hasOpened(page, opens));
    await openTab(page, '首页');
    await time.passUntil(badge(page, '安全连接中'));
    await time.passUntil(page.getByText(CHOSEN.address));
    assert.deepEqual(await tunnelOf(page, service), { ...CHOSEN, opens });
    assert.deepEqual(tickets.connections().map(({ device }) => device), ownDevices());
    await expectMovingTraffic(page);
  }

  // Registers, and has nothing to connect with yet.
  await changeNetwork(page, 'wifi');
  await page.getByTestId('login.register').click();
  await fillRegistration(page);
  await page.getByTestId('register.getCode').click();
  await page.getByTestId('register.otp.0').waitFor();
  await pasteCode(page, mailbox.codeFor(NEWCOMER.email));
  await page.getByTestId('register.submit').click();
  await arriveAt(page, '/dashboard');
  await time.passUntil(freeTraffic.getByText('0 MB'));
  assert.equal(account().email, NEWCOMER.email);
  assert.equal(ownDevices().length, 1);
  assert.equal(memberships.isEntitled(membership()), false);

  // Redeems a code.
  await button(page, '输入序号').click();
  await redeem(page, 'FREE1G');
  await button(page, '回到首页').click();
  await time.passUntil(freeTraffic.getByText('1.0 GB'));
  assert.deepEqual(membership().freeTraffic.map(({ promoCode }) => promoCode), ['FREE1G']);
  assert.equal((await engineState(page)).opens, 0);

  // Connects on the free traffic.
  await time.passUntil(connectButton(page));
  await connect(page);
  const first = await tunnelOf(page, service);
  assert.equal(first.opens, 1);
  assert.notEqual(first.node, CHOSEN.node);
  await expectMovingTraffic(page);

  // Switches the node.
  await openTab(page, '服务器');
  await button(page, /^英国 英国 01/).click();
  await expectRebuilt(2);

  // Leaves the Wi-Fi.
  await changeNetwork(page, 'cellular');
  await expectRebuilt(3);

  // Buys a plan, which brings a ticket on its terms.
  await payOn(await orderPlan(page));
  await time.passUntil(page.getByText('购买成功，月付套餐已开通').first());
  await arriveAt(page, '/dashboard');
  assert.deepEqual(shop.orders().map(({ stage }) => stage), ['applied']);
  assert.equal(memberships.statusOf(membership()), 'ACTIVE');
  await expectRebuilt(4);
  await page.getByText('150 GB', { exact: true }).waitFor();

  // Reports a problem, and gives no secret away with it.
  await openLogs(page);
  await button(page, '上報後台').click();
  await page.getByRole('checkbox', { name: '影片很卡' }).click();
  await button(page, '上傳').click();
  const receipt = await dismissAlert(page, '上報成功');
  const [report] = reportsOf(service, 'manual');
  assert.ok(report && receipt.includes(`#${report.id}`), receipt);
  const { feedbackTags, networkType, exitIp } = report.systemInfo;
  assert.deepEqual([feedbackTags, networkType, exitIp], [['video_slow'], 'cellular', CHOSEN.address]);
  const sent = JSON.stringify(report);
  const secrets = [NEWCOMER.password, ownDevices()[0]?.session?.refreshToken, tickets.connections()[0]?.connectionRef];
  assert.deepEqual(secrets.filter((secret) => !secret || sent.includes(secret)), []);
  assert.deepEqual(await tunnelOf(page, service), { ...CHOSEN, opens: 4 });
  await button(page, '返回').click();

  // Signs out while connected: nothing stays open on either side, and nothing opens again.
  await openDevices(page, 1);
  await button(page, '退出登录').click();
  await page.getByTestId('logout.confirm').click();
  await arriveAt(page, '/login');
  await until(() => tickets.connections().length === 0);
  assert.deepEqual(ownDevices(), []);
  await changeNetwork(page, 'wifi');
  await time.pass(10_000);
  const { status, opens } = await engineState(page);
  assert.deepEqual({ status, opens }, { status: 'disconnected', opens: 4 });
});
