/*
 * Runs the app's request module on a bare page in Chromium against the local service, to prove
 * that the faults of played hosts reach a page as intended. Eight requests are left hanging first,
 * then two others must finish, and at last one abort must end all eight on the service's side too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startService } from '@/tools/service';
import type * as RequestModule from '@/utils/probes/request';
import { openDevicePage } from './device-page';
import { launchChromium } from './launch';

declare const device: { 'utils/probes/request': typeof RequestModule };

void test('stalled hosts hold up no other, and a page sees what the service does to a reply', async (t) => {
  const [browser, service] = await Promise.all([launchChromium(), startService()]);
  t.after(() => Promise.all([browser.close(), service.close()]));
  const page = await openDevicePage(browser, ['utils/probes/request'], { veltraneServiceOrigin: service.origin });
  const stalled = () => service.requests('*.stalls.test').length;

  service.faults.set('*.stalls.test', { transport: 'stall' });
  // This name also falls under the wildcard, so it counts among the stalled requests: a to g and
  // body make 8.
  service.faults.set('body.stalls.test', { body: 'a page', flow: 'stalled' });
  service.faults.set('breaks.test', { body: 'a page', flow: 'broken' });
  service.faults.set('moves.test', { redirectTo: 'https://video.test/part' });
  service.faults.set('video.test', { status: 206, body: new Uint8Array(1 << 20), headers: { server: 'gvs 1.0' } });

  // Nothing is awaited here, as these requests do not end by themselves in time. The handle keeps
  // the controller in the page, so that a later evaluate can abort with the same signal.
  const giveUp = await page.evaluateHandle(() => {
    const controller = new AbortController();
    const options = { timeoutMs: 60_000, signal: controller.signal };
    for (const name of ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'body']) {
      void device['utils/probes/request'].timedRequest(`https://${name}.stalls.test/`, options, (reply) => reply.bytes());
    }
    return controller;
  });
  const told = await page.evaluate(() => {
    const ask = async (url: string) => {
      const { timedRequest } = device['utils/probes/request'];
      const outcome = await timedRequest(url, { timeoutMs: 10_000 }, (reply) => reply.bytes());
      return outcome.failed ? outcome.kind : [outcome.head.url, outcome.head.header('server'), outcome.value.length];
    };
    return Promise.all(['https://moves.test/', 'https://breaks.test/'].map(ask));
  });
  // The redirect shows the final address and 1 << 20 = 1048576 bytes; the broken body counts as a
  // network failure.
  assert.deepEqual(told, [['https://video.test/part', 'gvs 1.0', 1 << 20], 'network']);

  // Both loops share this deadline. When it passes they simply stop, and the assertion reports the
  // counts reached.
  const end = Date.now() + 60_000;
  while (stalled() < 8 && Date.now() < end) await sleep(10);
  await giveUp.evaluate((controller) => controller.abort());
  while (service.aborted('/*').length < 8 && Date.now() < end) await sleep(10);
  assert.deepEqual([stalled(), service.aborted('/*').length], [8, 8]);
});
