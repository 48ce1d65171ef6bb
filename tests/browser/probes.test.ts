import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PROBE_SITE_HOSTS } from '@/settings/content-probe';
import type { LocalService } from '@/tools/service';
import type { Fault } from '@/tools/service/faults';
import { amount, badge, connect, disconnectButton, followPage, openHome, tunnelOf, until } from './tunnel';

const CODE_HOST = `https://${PROBE_SITE_HOSTS.codeHost.host}`;
const FORUM = `https://${PROBE_SITE_HOSTS.forum.host}`;
const ALL_PASSED = 'content_plane:9/9:first-connect:vid=0';

/** An event that one origin is slow to take also goes to the next, under the same id. */
function findings({ state }: LocalService): unknown[] {
  const events = state.reports.connectivityEvents.filter(({ eventType }) => eventType === 'content_plane_probe');
  return [...new Map(events.map(({ clientEventId, errorCode }) => [clientEventId, errorCode])).values()];
}

const NETWORKS: [name: string, faults: Record<string, Fault>, finding: string][] = [
  ['all sites come through', {}, ALL_PASSED],
  [
    'two sites are blocked',
    { [CODE_HOST]: { transport: 'reset' }, [FORUM]: { body: '<title>Access denied</title>' } },
    'content_plane:7/9:first-connect:vid=0',
  ],
];

for (const [name, faults, finding] of NETWORKS) {
  void test(`after a connect the service is told that ${name}, and the tunnel stays`, async (t) => {
    const { page, service, time } = await openHome(t);
    for (const [site, fault] of Object.entries(faults)) service.faults.set(site, fault);
    await connect(page);
    const tunnel = await tunnelOf(page, service);
    const shown = await followPage(page);

    await time.pass(30_000);
    // The report is the last step of a new tunnel's diagnosis.
    await until(() => service.state.reports.logReports.length > 0 && findings(service).length > 0);
    assert.deepEqual(findings(service), [finding]);
    assert.deepEqual(service.requests(FORUM).map(({ way }) => way?.nodeAddress), [tunnel.address]);
    assert.deepEqual(await tunnelOf(page, service), tunnel);
    assert.deepEqual(await shown(), { badges: ['安全连接中'], toasts: [] });
  });
}

void test('a disconnect aborts the requests of a running probe, which reports nothing', async (t) => {
  const { page, service, time } = await openHome(t);
  service.faults.set(CODE_HOST, { transport: 'stall' });
  service.faults.set(FORUM, { flow: 'stalled' });
  const count = (read: LocalService['requests']) => read(CODE_HOST).length + read(FORUM).length;
  await connect(page);
  // The run begins and the clock stands, so no time-out can end these requests.
  await page.clock.pauseAt((await time.now()) + 5_000);
  await until(() => count(service.requests) === 2);
  assert.equal(count(service.aborted), 0);

  await disconnectButton(page).click();
  await until(() => count(service.aborted) === 2);
  await page.clock.resume();
  await time.pass(60_000);
  assert.deepEqual(findings(service), []);

  service.faults.clear();
  await connect(page);
  await time.pass(10_000);
  await until(() => findings(service).length > 0);
  assert.deepEqual(findings(service), [ALL_PASSED]);
});

void test('a reload while connected shows moving traffic at once, and ends with the tunnel verified', async (t) => {
  const { page, service, time } = await openHome(t);
  await connect(page);
  const tunnel = await tunnelOf(page, service);

  await page.reload();
  // What the check of a tunnel has found shows only in the app's log.
  const log: string[] = [];
  page.on('console', (line) => void log.push(line.text()));
  await badge(page, '安全连接中').waitFor();
  // Both come before the check has had its five seconds.
  await time.passUntil(amount(page, '下载'), 2_000);
  await time.passUntil(amount(page, '下载', await amount(page, '下载').innerText()), 2_000);

  const settled = () => log.find((line) => line.includes('"cause":"sync_finally"'));
  await time.pass(10_000);
  await until(settled);
  // "Pending" is also what a check leaves that has verified nothing.
  assert.match(settled() ?? '', /"visible_label":"Connected".*"is_soft_pending":false/);
  await time.passUntil(page.getByText(tunnel.address));
  assert.deepEqual(await tunnelOf(page, service), tunnel);
});
