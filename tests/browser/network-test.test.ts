/*
 * Drives the network test and the feedback form in a real browser against the local service.
 * Faults set on the service make chosen sites or routes fail, while holding requests in the
 * browser freezes a waiting state long enough to assert on it. What the page shows is then checked
 * against what the service has received, by counting requests and reading the stored reports. The
 * order of steps matters: each fault, hold or baseline has to be in place before the click it is
 * meant for.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { NETWORK_TEST_HOSTS } from '@/settings/network-test';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { asRecord } from '@/utils/common/check';
import { expectAccessible } from './accessibility';
import { button, connect, connectButton, followPage, openHome, openTab, tunnelOf, until } from './tunnel';

declare const veltraneEngine: BrowserEngineControl;

const REPORT_ROUTE = `POST ${DEVELOPMENT_ROUTES.n}`;

async function openNetworkTest(page: Page): Promise<void> {
  await openTab(page, '设置');
  await button(page, '网络检测').click();
}

/** Lets no request out until the returned function is called, so that a waiting page can be looked at in peace. */
async function holdRequests(page: Page): Promise<() => void> {
  // The promise runs its callback at once, so `release` is set before this function returns; the
  // `!` tells the compiler so.
  let release!: () => void;
  const released = new Promise<void>((resolve) => (release = resolve));
  // Requests to the page's own origin pass, so the app's files still load. The route stays in
  // place after the release, but by then the promise is settled and later requests go straight on.
  await page.route(({ origin }) => !page.url().startsWith(origin), (route) => released.then(() => route.continue()));
  return release;
}

/** Each as "host verdict detail", without its time. */
async function siteRows(page: Page): Promise<string[]> {
  const rows = await page.getByTestId('networkTest.row').allInnerTexts();
  // A row ending in "503 · 3KB · 41ms" keeps "503 · 3KB". A failed row ends in "—", has no time
  // and loses nothing.
  return rows.map((row) => row.replace(/ · \d+ms$/, '').replace(/\n+/g, ' '));
}

void test('the network test tells which sites answer, and keeps its results', async (t) => {
  const { page, service } = await openHome(t);
  const runs = () => service.requests('https://www.reddit.com/').length;
  const before = runs();
  const release = await holdRequests(page);
  await openNetworkTest(page);
  await page.getByText('检测中…').waitFor();
  const toolsPlace = await button(page, '诊断工具').boundingBox();
  release();
  await page.getByText('9/9 可连通').waitFor();
  // The button must stand where it stood during the wait: results that arrive may not push the
  // page about under a finger.
  assert.deepEqual(await button(page, '诊断工具').boundingBox(), toolsPlace);
  assert.deepEqual((await siteRows(page)).map((row) => row.split(' ')[0]), NETWORK_TEST_HOSTS);
  await page.getByText(/^最近检测时间\s\d\d:\d\d$/).waitFor();
  await expectAccessible(page);

  service.faults.set('https://www.youtube.com/', { transport: 'stall' });
  service.faults.set('https://x.com/', { transport: 'reset' });
  service.faults.set('https://github.com/', { status: 503, body: 'x'.repeat(3_000) });
  await button(page, '重新测试').click();
  await page.getByRole('button', { name: '重新测试', disabled: true }).getByText('测试中…').waitFor();
  // While the second run is under way, the result of the first stays in view.
  assert.ok(await page.getByText('9/9 可连通').isVisible());
  await page.getByText('7/9 可连通').waitFor();
  const failed = ['✕ www.youtube.com 异常 —', '✕ x.com 异常 —'];
  // Rows 2 to 4 are the three sites with faults. An answer of 503 still counts as reachable, so
  // two of nine fail and 7 remain; the body of 3,000 characters shows as 3KB.
  assert.deepEqual((await siteRows(page)).slice(1, 4), [...failed, 'github.com 正常 503 · 3KB']);
  await expectAccessible(page);

  await button(page, '返回').click();
  await connectButton(page).waitFor();
  await openNetworkTest(page);
  await page.getByText('7/9 可连通').waitFor();
  assert.ok(await button(page, '重新测试').isVisible());
  // Two runs, the first opening and the retest. Coming back to the page showed 7/9 from the kept
  // results and asked nothing again.
  assert.equal(runs(), before + 2);

  await page.context().setOffline(true);
  await page.getByText('设备无网络').waitFor();
  assert.equal((await siteRows(page)).length, 9);
  await expectAccessible(page);
});

void test('feedback on a lost connection arrives once, and nobody is thanked before', async (t) => {
  const { page, service, time } = await openHome(t);
  await page.evaluate(() => veltraneEngine.network({ type: 'wifi' }));
  await connect(page);
  const { node } = await tunnelOf(page, service);
  // After most other refusals the app tries again in 1.5 s, which takes the error page away under the test's tap.
  service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT' });
  // The change of network makes the app ask for a new ticket, which the fault above refuses; that
  // brings up the page with the feedback button.
  await page.evaluate(() => veltraneEngine.network({ type: 'cellular' }));
  await time.passUntil(button(page, '反馈问题'));
  await button(page, '反馈问题').click();
  await page.getByText('Server').locator('..').getByText(node).waitFor();
  await page.getByText('Status').locator('..').getByText('未连接').waitFor();
  await expectAccessible(page);

  const text = '晚上总是连不上';
  const field = page.getByRole('textbox', { name: '问题描述' });
  await page.getByRole('radio', { name: '速度问题' }).click();
  await field.fill(text);
  await page.getByText('7/500').waitFor();
  // Taken before the first submit, so that the toasts can be looked at both while the report is
  // held and after it is let go.
  const shown = await followPage(page);
  const mend = service.faults.set(REPORT_ROUTE, { transport: 'refused' });
  await button(page, '提交反馈').click();
  await page.getByText('無法把日誌送到後台，請確認網路後重試').waitFor();
  // A report that could not be sent leaves the member's text in the field, ready for another try.
  assert.equal(await field.inputValue(), text);
  await expectAccessible(page);

  mend();
  const release = await holdRequests(page);
  const thanks = '感谢您的反馈，我们已收到';
  // The second click of the pair must not send a second report; the list of manual reports below
  // would then have two entries.
  await button(page, '提交反馈').dblclick();
  await page.getByRole('button', { name: '提交反馈', disabled: true }).waitFor();
  assert.ok(!(await shown()).toasts.includes(thanks));
  release();
  await until(async () => (await shown()).toasts.includes(thanks));
  assert.equal(await field.count(), 0);
  const sent = service.state.reports.logReports.map(({ report }) => report).filter(({ trigger }) => trigger === 'manual');
  const facts = sent.map((report) => asRecord(report['systemInfo']));
  // One entry in all: the refused try left nothing behind, and the double click counted once.
  assert.deepEqual(facts.map((one) => [one?.['vpnStatus'], one?.['userFeedbackText']]), [['user_manual_report', text]]);
  const [{ logs }] = sent as [{ logs: { content: string }[] }];
  // Compared as text, so the keys must come in the order type, text, server.
  assert.ok(logs.at(-1)?.content.includes(`veltrane feedback | ${JSON.stringify({ type: 'speed', text, server: node })}`));
});
