/*
 * Runs the plain app's dashboard through connecting, switching, refusals and the ways in which the
 * node list can arrive. Service faults refuse or delay a route, and the engine in the page can be
 * told to fail its next start. Names and ids then tell the sources apart: a node renamed on the
 * service shows which copy of the list is on screen, and the id that is up shows where a connect
 * led. Each test goes on in one app, so a fault or a tunnel left from one step would reach the
 * next.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import type { LocalService } from '@/tools/service';
import { declined, denied, ROUTES } from '@/tools/service/plain';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows/rows';
import { expectAccessible } from './accessibility';
import { arriveAt } from './app';
import { openPlainDashboard } from './plain-dashboard';
import { button, engineState, until } from './tunnel';

declare const veltraneEngine: BrowserEngineControl;

/** A reply that waits until the test moves the service's time on. */
const HELD_MS = 30_000;

const refuseList = (service: LocalService) => service.faults.set(ROUTES.nodes, declined('維護中'));

void test('a user connects to the nearest node, switches, and connects to the merged entry and to a picked node', async (t) => {
  // The first row is selected at the start, and must not be the nearest.
  const prepare = ({ state: { plain } }: LocalService) => plain.nodes.list.unshift(...plain.nodes.list.splice(4, 1));
  const { page, part, row, connect, expectUpOn, expectDown } = await openPlainDashboard(t, { prepare });
  await part('region.201.latency').getByText(/\dms/).waitFor();
  // Row 205 is the fifth node, moved to the front. It is checked, yet connecting without a choice
  // must lead to 201, the nearest; the wait for a latency comes first for that reason.
  await row(205).and(page.getByRole('radio', { checked: true })).waitFor();
  await connect();
  await expectUpOn(201);
  // Asks for a last part that is not zero: "00:00:07" matches, "00:00:00" does not, so the clock
  // must have started.
  await part('status').getByText(/ · .*:0*[1-9]\d*$/).waitFor();
  await page.getByLabel(/^已保護, VPN IP .*, 下載 [1-9].*, 上傳 [1-9]/).waitFor();

  await row(203).click();
  await part('switchNode.pendingNotice').getByText('候選節點：日本 01').waitFor();
  // Picking a row only proposes it; the tunnel stays on 201 until the switch is confirmed.
  await expectUpOn(201);
  await expectAccessible(page);
  await part('switchNode.bottom').dblclick();
  await expectUpOn(203);
  // The first connect and one switch: the double click may not open the tunnel a third time.
  assert.equal((await engineState(page)).opens, 2);

  for (const id of [MERGED_VLESS_ID, 204]) {
    await part('disconnect').click();
    await expectDown();
    await connect(id);
    await expectUpOn(id);
  }
});

void test('a denied ticket, a phone that refuses and too many devices are each told, and a kick connects', async (t) => {
  const { page, service, plain, part, toast, connect, expectUpOn, expectDown } = await openPlainDashboard(t);
  // Refuses one ticket only, so the connects further down are not touched by it.
  service.faults.set(ROUTES.ticket, { ...denied('TIER_EXPIRED', {}, '方案已到期'), times: 1 });
  await connect(202);
  const denial = page.getByRole('alert', { name: '連線被拒絕' });
  await denial.getByText('方案已到期').waitFor();
  await denial.getByRole('button', { name: '確定' }).click();
  await expectDown();

  await page.evaluate(() => veltraneEngine.playNext('boxOpen', { fails: 'xiaomi_selfstart_required' }));
  await connect();
  await part('vendorRejectBanner').getByText('需要在 MIUI 中開啟自啟動').waitFor();
  await expectDown();
  await expectAccessible(page);
  await part('vendorRejectBanner.openSettings').click();
  await arriveAt(page, '/always-on-vpn-guide');
  await page.goBack();

  const user = plain.sessions.all()[0]?.user;
  assert.ok(user);
  plain.presence.fill(user);
  // The devices already connected fill the limit of two. The last button to kick belongs to the
  // second of them.
  const [kept, kicked] = plain.presence.all().map(({ deviceId }) => deviceId);
  await connect();
  await page.getByText('最多可連線 2 台裝置').waitFor();
  await expectAccessible(page);
  assert.equal(await part('vendorRejectBanner').count(), 0);
  const kick = button(page, '踢掉').last();
  // The first kick is declined and must leave the choice open, so that the same button works when
  // clicked again.
  service.faults.set(ROUTES.kick, { ...declined('不行'), times: 1 });
  await kick.click();
  await toast('踢掉失败，请稍后再试').waitFor();
  await kick.click();
  await expectUpOn(202);
  const devices = plain.presence.all().map(({ deviceId }) => deviceId);
  // Still two devices: the first was kept, the second is gone, and its place went to this
  // connection.
  assert.deepEqual([devices.length, devices[0], devices.includes(kicked ?? '')], [2, kept, false]);
});

void test('the list comes by a retry, then from the phone before the backend, and by the signed record without it', async (t) => {
  const { page, service, plain, part, row, connect, expectUpOn, expectDown } = await openPlainDashboard(t, {
    prepare: refuseList,
  });
  await page.getByText('載入失敗，請檢查網絡連接').waitFor();
  assert.equal(await part('connect').isDisabled(), true);
  service.faults.clear();
  await button(page, '重試載入節點').click();
  await row(201).getByText('香港 01').waitFor();
  // The last part of the test needs this stored policy, when the list route is refused after a
  // reload.
  await page.waitForFunction(() => Object.keys(localStorage).some((key) => key.includes('dns_txt_discovery_policy')));

  // Kept rows hold no address: the connect asks for its own list.
  const asked = service.requests(ROUTES.nodes).length;
  service.faults.set(ROUTES.nodes, { delayMs: HELD_MS });
  plain.nodes.withId(201).name = '香港 11';
  await page.reload();
  await row(201).getByText('香港 01').waitFor();
  // The reload's own request must be on its way before the fault is cleared, or it would be
  // answered at once instead of being held.
  await until(() => service.requests(ROUTES.nodes).length > asked);
  service.faults.clear();
  await connect(202);
  // The new name can only come from the list that the connect asked for, as the other reply is
  // still held.
  await row(201).getByText('香港 11').waitFor();
  // Lets the held reply arrive late; the connect to 202 has to come up all the same.
  service.passTime(HELD_MS);
  await expectUpOn(202);
  await part('disconnect').click();
  await expectDown();

  refuseList(service);
  plain.nodes.withId(201).name = '香港 21';
  await page.reload();
  // This name was set after the route began to refuse, so neither the kept rows nor the backend's
  // list can have brought it.
  await row(201).getByText('香港 21').waitFor();
  await connect(203);
  await expectUpOn(203);
});
