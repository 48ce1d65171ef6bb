/*
 * Publishes, revises and withdraws announcements on a local service and follows what the member
 * sees of them on the home page. The entry there has two labels, one for unread and one for read,
 * and the tests tell the states apart by these. Where the screen alone cannot show that an answer
 * has been handled, they wait for a line in the app's console. Such a wait must begin before the
 * action that causes the line.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { Page, Route } from 'playwright-core';
import { ANNOUNCEMENT_ROUTE } from '@/tools/service/announcements';
import { DAY, MINUTE } from '@/tools/service/world';
import { expectAccessible } from './accessibility';
import { openApp, signIn } from './app';
import { button, openTab } from './tunnel';

const NOTICE = { title: '线路维护', body: '今晚两点维护。\n\n<b>约十分钟</b>' };

const unread = (page: Page) => button(page, /^公告，有新公告$/);
const read = (page: Page) => button(page, /^公告$/);
/**
 * Matches both labels, so waiting for its absence means that no entry is left at all.
 */
const anyEntry = (page: Page) => button(page, /^公告/);
/**
 * Hears only lines written after the call. That is why it stands first in each Promise.all, before
 * the tap that leads to the line.
 */
const logged = (page: Page, text: string) => page.waitForEvent('console', (line) => line.text().includes(text));

async function openWithNotice(t: TestContext) {
  const app = await openApp(t, { prepare: ({ state }) => state.announcements.publish(NOTICE) });
  await signIn(app.page);
  return app;
}

async function closeDialog(page: Page, name: RegExp): Promise<void> {
  await button(page, name).click();
  // The dialog may outlast the tap for a moment, and what follows needs the page behind it.
  await page.locator('[aria-modal]').waitFor({ state: 'detached' });
}

/** The home page asks whenever it comes back. */
async function comeHome(page: Page, answer: string): Promise<void> {
  // Leaves the home page first, so that the next step is a real return to it.
  await openTab(page, '服务器');
  await Promise.all([logged(page, answer), openTab(page, '首页')]);
}

void test('an announcement is new until it is read, and again only under a new id', async (t) => {
  const { page, service } = await openWithNotice(t);
  await unread(page).waitFor();
  await expectAccessible(page);
  await unread(page).click();
  const dialog = page.getByRole('dialog', { name: NOTICE.title });
  // The body is compared letter by letter: the line breaks must survive, and <b> must appear as
  // plain text instead of turning bold.
  assert.equal(await dialog.getByText('今晚两点维护').innerText(), NOTICE.body);
  await expectAccessible(page);
  await closeDialog(page, /^关闭$/);
  await read(page).waitFor();
  await page.reload();
  await read(page).waitFor();

  // A revision keeps the id and raises only the revision, from 1 to 2. The entry therefore stays
  // read, though it opens with the new text.
  service.state.announcements.revise({ body: '改到明晚。' });
  await comeHome(page, 'ok-present id=1 rev=2');
  await read(page).click();
  await dialog.getByText('改到明晚。').waitFor();
  await closeDialog(page, /^关闭公告$/);

  service.state.announcements.publish({ title: '新线路', body: '已上线。' });
  await comeHome(page, 'ok-present id=2 rev=1');
  await unread(page).waitFor();
});

void test('a failed opening can be tried again, and a withdrawn announcement closes by itself', async (t) => {
  const { page, service } = await openWithNotice(t);
  await unread(page).waitFor();
  const revive = service.faults.set(ANNOUNCEMENT_ROUTE, { status: 500, body: 'down' });
  await unread(page).click();
  await page.getByText('暂时无法加载，请稍后再试').waitFor();
  await expectAccessible(page);
  await closeDialog(page, /^关闭$/);
  // The failed opening must not have marked the announcement as read.
  await unread(page).click();
  await button(page, '重试').waitFor();
  revive();
  await button(page, '重试').click();
  await page.getByRole('heading', { name: NOTICE.title }).waitFor();
  await closeDialog(page, /^关闭$/);

  service.state.announcements.withdraw();
  // The page still offers the entry, and learns only by opening it that nothing is there any more.
  await Promise.all([logged(page, 'open outcome=absent'), read(page).click()]);
  await page.locator('[aria-modal]').waitFor({ state: 'detached' });
  await anyEntry(page).waitFor({ state: 'detached' });
});

void test('an announcement expires on time on a phone whose clock is a month behind', async (t) => {
  const { page, service } = await openApp(t, { ownClock: true });
  // The page keeps its own time, so its clock is now 30 days behind the service's. Compared with
  // that clock, the expiry would seem a month away.
  service.passTime(30 * DAY);
  service.state.announcements.publish(NOTICE, 3 * MINUTE);
  await signIn(page);
  await unread(page).waitFor();
  // Two of the three minutes are over, so the entry must still be there. The third one ends it.
  await page.clock.fastForward(2 * MINUTE);
  assert.ok(await unread(page).isVisible());
  // The service's clock has not moved, so only the phone's own count can end it.
  await page.clock.fastForward(MINUTE);
  await anyEntry(page).waitFor({ state: 'detached' });
});

void test('another account never sees an answer that was meant for the one before', async (t) => {
  const { page, service } = await openApp(t);
  const other = { username: 'other', password: 'other2026', email: 'other@veltrane.test' };
  service.state.accounts.add(other);
  const held: Route[] = [];
  // Holds back only the first request. Later ones reach the service, which has no announcement and
  // so answers the other account with none.
  await page.route(/announcements\/current/, (route) => void held.push(route), { times: 1 });
  await signIn(page);
  await openTab(page, '设置');
  await button(page, /^账号与装置/).click();
  await button(page, '退出登录').click();
  await page.getByTestId('logout.confirm').click();
  await Promise.all([logged(page, 'ok-absent'), signIn(page, other)]);

  const serverTime = new Date().toISOString();
  const announcement = { ...NOTICE, id: 1, revision: 1, publishedAt: serverTime, expiresAt: null };
  const json = { code: 0, data: { serverTime, announcement } };
  // The first account's answer is released last, when both waits are listening. The app has to
  // receive it and then drop it as outdated.
  await Promise.all([logged(page, 'ok-present'), logged(page, 'reason=stale-gen'), held[0]?.fulfill({ json })]);
  // Counting does not wait, so it comes after the line that reports the drop.
  assert.equal(await anyEntry(page).count(), 0);
});
