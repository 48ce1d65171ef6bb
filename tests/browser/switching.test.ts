/*
 * Tests what a member can change while connected, the node and the routing mode. Both tests slow
 * the next opening before they act, so that the state in between can be inspected, and then let
 * time pass until the new tunnel stands. The end is judged twice, by the tunnel itself and by what
 * the page has shown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expectAccessible } from './accessibility';
import {
  badge,
  button,
  connect,
  expectMovingTraffic,
  followPage,
  openHome,
  openTab,
  slowNextOpen,
  tunnelOf,
} from './tunnel';

const LONDON = { node: '英国 01', address: '203.0.113.20' };

void test('a connected member moves to a node of his choice, and then leaves the choice to the app', async (t) => {
  const { page, service, time } = await openHome(t);
  await connect(page);
  const shown = await followPage(page);

  await slowNextOpen(page);
  await openTab(page, '服务器');
  await button(page, /^英国 英国 01/).click();
  // The chosen node is locked and shows its progress while the switch is under way.
  await page.getByRole('button', { name: /^英国 英国 01/, disabled: true }).getByRole('progressbar').waitFor();
  await expectAccessible(page);
  await openTab(page, '首页');
  await badge(page, '切换中').waitFor();
  await expectAccessible(page);
  await time.passUntil(badge(page, '安全连接中'));
  assert.deepEqual(await tunnelOf(page, service), { ...LONDON, opens: 2 });
  await button(page, '选择服务器 · 手动选择').getByText(LONDON.node).waitFor();
  await time.passUntil(page.getByText(LONDON.address), 15_000);

  await openTab(page, '服务器');
  await button(page, /^最佳位置/).click();
  // The lookahead rules out a British node as the current one, so the wait ends only when the
  // app's own choice has replaced the member's.
  await time.passUntil(button(page, /^最佳位置 当前连接：(?!英国)/), 15_000);
  await openTab(page, '首页');
  await badge(page, '安全连接中').waitFor();
  const nearest = await tunnelOf(page, service);
  // One opening each for connecting, for the chosen node and for the automatic choice.
  assert.equal(nearest.opens, 3);
  await button(page, '选择服务器 · 智能选择').getByText(nearest.node).waitFor();
  await time.passUntil(page.getByText(nearest.address), 15_000);
  await expectMovingTraffic(page);
  assert.deepEqual((await shown()).toasts, ['已切换节点']);
});

void test('a connected member changes the routing mode, and stays on his node', async (t) => {
  const { page, service, time } = await openHome(t);
  await connect(page);
  const before = await tunnelOf(page, service);
  const shown = await followPage(page);
  const mode = (name: RegExp, state: { checked?: boolean; disabled: boolean }) =>
    page.getByRole('radio', { name, ...state });

  await slowNextOpen(page);
  await openTab(page, '设置');
  await button(page, /^连接模式/).click();
  // Asking for an unchecked and enabled option makes sure that the tap brings a real change.
  await mode(/^智能/, { checked: false, disabled: false }).click();
  await mode(/^智能/, { checked: false, disabled: true }).getByRole('progressbar').waitFor();
  // Until the new tunnel stands, the old mode stays checked, and both options are locked.
  await mode(/^全局/, { checked: true, disabled: true }).waitFor();
  await expectAccessible(page);
  await time.passUntil(mode(/^智能/, { checked: true, disabled: false }));
  // A new mode needs a new tunnel, but the node and its address must stay as they were.
  assert.deepEqual(await tunnelOf(page, service), { ...before, opens: 2 });
  assert.deepEqual((await shown()).toasts, ['正在切换模式…', '已切换至智能模式，绕过大多数本地网络。']);

  await button(page, '返回设置').click();
  await button(page, /^连接模式/).getByText('智能模式').waitFor();
});
