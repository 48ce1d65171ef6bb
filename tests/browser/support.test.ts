/*
 * Checks what leaves the app for support: the network diagnosis, the exported log and the report
 * that a member writes. The tests drive the screens and then look at the receiving end, which is
 * the clipboard, a shared file or the reports kept by the service. Two functions run inside the
 * page and supply a past day's log and a share sheet. Uploads are refused once and then let
 * through, to prove that a second try works from where the first one stopped.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { ConsoleMessage, Page } from 'playwright-core';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { TLS_ENDPOINT_HOST } from '@/settings/full-diagnostic';
import { SEEDED_MEMBER } from '@/tools/service';
import type { JsonRecord } from '@/utils/common/check';
import { expectAccessible } from './accessibility';
import { arriveAt } from './app';
import { dismissAlert, openLogs, reportsOf } from './support';
import { button, connect, openHome, openTab } from './tunnel';

const REPORT_ROUTE = `POST ${DEVELOPMENT_ROUTES.n}`;
/**
 * Long past, so the log laid for it stays apart from the one that the app writes today.
 */
const PAST_DAY = '2020-03-05';

const readClipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());

async function openWithClipboard(t: TestContext) {
  const home = await openHome(t);
  await home.page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  return home;
}

void test('the diagnostics name each fault, and the whole report reaches support', async (t) => {
  const { page, service } = await openWithClipboard(t);
  await openTab(page, '设置');
  await button(page, '网络检测').click();
  await button(page, '诊断工具').click();
  await page.getByText('尚未執行').waitFor();

  // Each fault has one row to answer for below: the refused port, the failed handshake, the
  // stalled site and the forged name.
  service.faults.set(`${TLS_ENDPOINT_HOST}:2083`, { transport: 'refused' });
  service.faults.set(`${TLS_ENDPOINT_HOST}:2087`, { transport: 'tls' });
  service.faults.set('twitter.com', { transport: 'stall' });
  // The addresses are given in falling order and expected in rising order at the end, so their
  // sorting is tested as well.
  service.hosts.resolvers.forge(TLS_ENDPOINT_HOST, ['31.13.1.2', '31.13.1.1'], 'dns.google');
  await button(page, '開始診斷').click();
  // The stalled connection must be under way before the clock leaps, or the six seconds would pass
  // without bringing it to its time limit.
  await page.getByText('GFW 偵測 (1/2)').waitFor();
  await page.clock.fastForward(6_000);
  await button(page, '重新執行').waitFor();
  // The steps that are not supported count nothing of the run.
  assert.equal(await page.getByText('0/0', { exact: true }).count(), 2);

  const rows = await page.getByTestId('diagnostics.row').allInnerTexts();
  // Durations and links differ from run to run and are cut off: a row ending in "正常 · 12ms" keeps
  // "正常". The s flag lets the dot cross line breaks, so everything from the first https: line on
  // goes too.
  assert.deepEqual(rows.map((row) => row.replace(/\n+https:.*|\s*(· )?\d+ms$/gs, '').split('\n')), [
    ['SK6 direct (10137/tcp)', '正常'],
    ['AnyTLS (443/tcp)', '正常'],
    ['Trojan (2083/tcp)', '失敗', 'connect_refused'],
    ['VLESS Reality (2087/tcp)', '失敗', 'tls_handshake_fail'],
    ['SK6-WS CDN (80/tcp)', '正常'],
    [TLS_ENDPOINT_HOST, '不同 DNS 服務結果不一致(疑似劫持)'],
    ['edge.veltrane.test', '所有 DNS 服務結果一致'],
    ['api-1.veltrane.test', '所有 DNS 服務結果一致'],
    ['google.com:443 (censored)', '正常', 'redirect'],
    ['twitter.com:443 (censored)', '失敗', 'sni_block'],
  ]);
  await expectAccessible(page);

  await button(page, '複製').click();
  await dismissAlert(page, '已複製');
  assert.match(await readClipboard(page), /Trojan \(2083\/tcp\): FAIL \(connect_refused\)/);

  const mend = service.faults.set(REPORT_ROUTE, { refuse: 'VALIDATION_FAILED' });
  await button(page, '上傳到後台').click();
  await dismissAlert(page, '上傳失敗');
  mend();
  await button(page, '重試上傳').click();
  await dismissAlert(page, '上傳成功');
  await button(page, '已上傳').waitFor();

  const [report] = reportsOf(service, 'admin_request');
  // Two ports fail, one name resolves differently and one site is blocked, as in the rows above.
  const summary = 'network_diagnostic: tcp_fail=2 dns_inconsistent=1 gfw_blocked=1';
  assert.equal(report?.systemInfo['lastError'], summary);
  const lines = [...(report.logs.at(-1)?.content ?? '').matchAll(/\[ERROR\] \| \[NetworkDiagnostic\] \| (.*)/g)];
  // Eleven lines make up the run: five ports, three names, two censored sites and the summary.
  // Taking them from the end leaves out errors logged earlier.
  const sent = lines.slice(-11).map(([, data = '']) => JSON.parse(data) as JsonRecord);
  // Each line is reduced to the first of these fields that it has. A port that answered has none
  // of them and counts as open.
  assert.deepEqual(
    sent.map((line) => line['failureKind'] ?? line['hostname'] ?? line['inferredPattern'] ?? line['summary'] ?? 'open'),
    ['open', 'open', 'connect_refused', 'tls_handshake_fail', 'open']
      .concat(TLS_ENDPOINT_HOST, 'edge.veltrane.test', 'api-1.veltrane.test')
      .concat('no_block_or_off_gfw', 'sni_block', summary),
  );
  // Index 5 is the first name, right after the five ports. Only the middle resolver was forged.
  const addresses = (sent[5]?.['perDoh'] as JsonRecord[]).map(({ ips }) => ips);
  assert.deepEqual(addresses, [['192.0.2.80'], ['31.13.1.1', '31.13.1.2'], ['192.0.2.80']]);

  await button(page, '關閉').click();
  await arriveAt(page, '/dashboard');
});

/** Runs in the page. Lays a day's log into the browser's files, in their parts of 64 KiB. */
async function layDay({ date, text }: { date: string; text: string }): Promise<void> {
  // Opened without a version, so the database is taken as the app made it. The files store must
  // exist already, since nothing here creates it.
  const opening = indexedDB.open('veltrane');
  await new Promise((opened) => (opening.onsuccess = opened));
  const writing = opening.result.transaction('files', 'readwrite');
  const bytes = new TextEncoder().encode(text);
  // The shift multiplies by 65,536. A text of 150,000 bytes becomes two full parts and one of
  // 18,928, and an empty text writes nothing.
  for (let part = 0; part << 16 < bytes.length; part++) {
    writing.objectStore('files').put(bytes.slice(part << 16, (part + 1) << 16), [`documents/logs/app-${date}.log`, part]);
  }
  // Only a completed transaction makes sure that the app finds all parts when it reads the day.
  await new Promise((written) => (writing.oncomplete = written));
  opening.result.close();
}

/** Runs in the page. Gives it a share sheet, which keeps the files that it is handed. */
function addShareSheet() {
  const shared: File[] = [];
  Object.assign(navigator, { share: async ({ files = [] }: ShareData) => void shared.push(...files) });
  return shared;
}

void test('a small day goes to the clipboard and a large one out as a file, both without secrets', async (t) => {
  const { page } = await openWithClipboard(t);
  // Gathers every token sent from here on, those used for connecting included. Requests without
  // one add an empty entry, which is removed before the comparison, as every text contains it.
  const tokens = new Set<string>();
  page.on('request', (request) => void tokens.add(request.headers()['authorization']?.replace('Bearer ', '') ?? ''));
  // The screen reads what is in the file; the console gets a line once it is there.
  const isWritten = (line: ConsoleMessage) => line.text().includes('engine started');
  await Promise.all([page.waitForEvent('console', { predicate: isWritten }), connect(page)]);
  // Builds both the log that is laid and the one expected back. The caller passes the quotes with
  // the password because the redacted form has none.
  const day = (password: string) =>
    Array.from({ length: 30_000 }, (_, at) => `09:05:03 | [INFO ] | 第 ${at} 行 | {"password":${password}}\n`).join('');
  await page.evaluate(layDay, { date: PAST_DAY, text: day(`"${SEEDED_MEMBER.password}"`) });
  await openLogs(page);
  await expectAccessible(page);

  await button(page, '複製日志').click();
  const told = await dismissAlert(page, '成功');
  const copied = await readClipboard(page);
  assert.ok(copied.startsWith('=== Debug Log Export ===') && copied.includes('engine started'), copied.slice(0, 400));
  assert.ok(told.includes(`已複製 ${/Total Lines: (\d+)/.exec(copied)?.[1]} 條日誌到剪貼板`), told);
  tokens.delete('');
  assert.ok(tokens.size > 0);
  assert.deepEqual([SEEDED_MEMBER.password, ...tokens].filter((secret) => copied.includes(secret)), []);

  await page.getByRole('radio', { name: PAST_DAY }).click();
  await button(page, '複製日志').click();
  // The day is too large for the clipboard, and without a share sheet there is no other way out,
  // so the failure has to be told.
  assert.match(await dismissAlert(page, '錯誤'), /複製或分享日志失敗:this browser has no share sheet/);

  // A handle keeps hold of the array inside the page, so files shared later can still be read from
  // it.
  const sheet = await page.evaluateHandle(addShareSheet);
  await button(page, '複製日志').click();
  assert.match(await dismissAlert(page, '已匯出'), /日誌過大\(\d{4}\.\d KB\),已匯出為檔案/);
  const file = await sheet.evaluate(async ([one]) => one && { name: one.name, type: one.type, text: await one.text() });
  assert.match(`${file?.name} ${file?.type}`, /^vpn-log-2020-03-05-\d+\.txt text\/plain$/);
  // The 30,000 lines all end in a line break, so splitting the text there gives 30,001 pieces, the
  // last one empty.
  const isWhole = file?.text.endsWith(`Total Lines: 30001\n${'='.repeat(24)}\n\n=== 应用日志 ===\n${day('[REDACTED]')}`);
  assert.ok(isWhole, file?.text.slice(0, 400));
});

void test('a refused report keeps its dialog, one that arrives shows its number, and clearing empties the list', async (t) => {
  const { page, service } = await openHome(t);
  // Gives the clearing at the end a day to remove besides today.
  await page.evaluate(layDay, { date: PAST_DAY, text: 'long ago\n' });
  await openLogs(page);
  await button(page, '上報後台').click();
  await page.getByRole('checkbox', { name: 'WhatsApp' }).click();
  await page.getByRole('checkbox', { name: '影片很卡' }).click();
  const field = page.getByRole('textbox', { name: '補充描述' });
  await field.fill(' 晚上很慢 ');
  await expectAccessible(page);

  const mend = service.faults.set(REPORT_ROUTE, { refuse: 'VALIDATION_FAILED' });
  await button(page, '上傳').click();
  assert.match(await dismissAlert(page, '上報失敗'), /请求未被接受/);
  // The field keeps the text as typed, spaces included. They are trimmed only in what is sent.
  assert.equal(await field.inputValue(), ' 晚上很慢 ');
  mend();
  // The second click must not send a second report, which the empty list of others proves below.
  await button(page, '上傳').dblclick();
  const receipt = await dismissAlert(page, '上報成功');
  assert.equal(await field.count(), 0);
  const [report, ...others] = reportsOf(service, 'manual');
  assert.ok(report && receipt.includes(`保存編號：#${report.id}`), receipt);
  const { userFeedbackText, feedbackTags } = report.systemInfo;
  assert.deepEqual([userFeedbackText, feedbackTags, others], ['晚上很慢', ['whatsapp_blocked', 'video_slow'], []]);

  await button(page, '清空日志').click();
  await button(page, '確認').click();
  assert.match(await dismissAlert(page, '成功'), /所有日志已清空/);
  // Today comes back as soon as the app logs anything.
  assert.deepEqual(await page.getByRole('radio').filter({ hasNotText: '今天' }).allInnerTexts(), []);
});
