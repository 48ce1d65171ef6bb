import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Browser } from 'playwright-core';
import { SEEDED_MEMBER, startService, type LocalService } from '@/tools/service';
import { PARTNER_IMAGE_URL, qrPng } from '@/tools/service/hosts/payment-page';
import type * as MessagesModule from '@/utils/commerce/cashier/page-messages';
import { PAGE_SCRIPT } from '@/utils/commerce/cashier/page-script';
import type * as ClockModule from '@/utils/common/clock';
import { openDevicePage } from './device-page';
import { launchChromium, newProfile } from './launch';

declare const device: {
  'utils/commerce/cashier/page-messages': typeof MessagesModule;
  'utils/common/clock': typeof ClockModule;
};
declare const posted: string[];

const PAYMENT_ORIGIN = 'https://pay.veltrane.test';

/** The payment page under its own name, with the channel that a web view gives it and a clock that stands still. */
async function openPaymentPage(browser: Browser, service: LocalService, orderId: number) {
  const profile = await newProfile(browser, { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });
  // Every https request is answered by the local service, so the payment host's name needs no real
  // address. Status, content type and body are passed on, other headers are not.
  await profile.route(/^https:/, async (route) => {
    const reply = await fetch(service.url(route.request().url()));
    const contentType = reply.headers.get('content-type') ?? '';
    await route.fulfill({ status: reply.status, contentType, body: Buffer.from(await reply.arrayBuffer()) });
  });
  // Has to be in place before the page loads, as the page's script posts through this object.
  await profile.addInitScript('window.posted = []; window.ReactNativeWebView = { postMessage: (text) => posted.push(text) };');
  await profile.clock.install({ time: 0 });
  const page = await profile.newPage();
  await page.goto(`${PAYMENT_ORIGIN}/orders/${orderId}`);
  // From here on time moves only through `runFor`, which makes a press of 599 ms differ reliably
  // from one of 600.
  await page.clock.pauseAt(3_600_000);
  const input = await profile.newCDPSession(page);

  /** Gives what the page posted for this press. */
  async function press(selector: string, heldMs: number, movedPx = 0): Promise<string[]> {
    const box = await page.locator(selector).boundingBox();
    assert.ok(box);
    const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
    const touch = async (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: { x: number; y: number }[]) => {
      // The promise is wrapped in an array because a bare one would be awaited here, before the
      // touch is sent, and the test would hang. The listener is thus ready first, and the event is
      // awaited afterwards.
      const arrival = await page.evaluateHandle(
        (name) => [new Promise((resolve) => document.addEventListener(name, resolve, { once: true }))],
        type.toLowerCase(),
      );
      await input.send('Input.dispatchTouchEvent', { type, touchPoints });
      await arrival.evaluate(async ([event]) => void (await event));
    };
    await touch('touchStart', [{ x, y }]);
    if (movedPx) await touch('touchMove', [{ x, y: y + movedPx }]);
    await page.clock.runFor(heldMs);
    await touch('touchEnd', []);
    // Two more seconds give a late timer the chance to post, so an empty result means that nothing
    // was coming.
    await page.clock.runFor(2_000);
    // Empties the list as it reads it, so that each press gives its own messages only.
    return page.evaluate(() => posted.splice(0));
  }
  return { page, press };
}

/** Runs in the app's page. Gives the files that the share sheet was opened on. */
async function handleMessages([origin, messages]: readonly [string, string[]]) {
  const shared: File[] = [];
  Object.assign(navigator, { share: async ({ files = [] }: ShareData) => void shared.push(...files) });
  const { createMessageHandler } = device['utils/commerce/cashier/page-messages'];
  const handle = createMessageHandler(() => origin, device['utils/common/clock'].systemClock);
  for (const message of messages) await handle(message);
  // Files cannot leave the page as they are, so their bytes go out as plain numbers.
  return Promise.all(shared.map(async (file) => [...new Uint8Array(await file.arrayBuffer())]));
}

void test("a still, long press on the payment page's code shares its picture, and no other host's", async (t) => {
  const [browser, service] = await Promise.all([launchChromium(), startService()]);
  t.after(() => Promise.all([browser.close(), service.close()]));
  const { shop, accounts } = service.state;
  const { orderId } = shop.add(accounts.named(SEEDED_MEMBER.username));
  const { page, press } = await openPaymentPage(browser, service, orderId);
  // The script is run twice on purpose: each press below must still post one message, not two.
  assert.deepEqual([await page.evaluate(PAGE_SCRIPT), await page.evaluate(PAGE_SCRIPT)], [true, true]);

  // Three presses that must post nothing: 1 ms too short, moved by 40 pixels, and on a heading
  // instead of a picture.
  assert.deepEqual(await press('#qr-image', 599), []);
  assert.deepEqual(await press('#qr-canvas', 1_000, 40), []);
  assert.deepEqual(await press('h1', 1_000), []);
  const messages: string[] = [];
  for (const selector of ['#qr-image', '#qr-canvas', '#partner-image']) messages.push(...(await press(selector, 600)));
  const drawn = await page.locator('#qr-canvas').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
  const sources = [`${page.url()}/qr.png`, drawn, PARTNER_IMAGE_URL];
  // The script posts all three pictures, the other host's too; sorting that one out is left to the
  // handler.
  assert.deepEqual(messages, sources.map((src) => JSON.stringify({ t: 'img', src })));

  const modules = ['utils/commerce/cashier/page-messages', 'utils/common/clock'];
  const app = await openDevicePage(browser, modules, { veltraneServiceOrigin: service.origin });
  const shared = await app.evaluate(handleMessages, [PAYMENT_ORIGIN, messages] as const);
  // Three messages, two files: the picture from the payment origin and the one drawn on the
  // canvas, whose bytes follow the comma of its data URL.
  assert.deepEqual(shared, [[...qrPng(orderId)], [...Buffer.from(drawn.split(',')[1] ?? '', 'base64')]]);
  assert.equal(service.requests(PARTNER_IMAGE_URL).length, 1, 'only the page itself asks the other host');
});
