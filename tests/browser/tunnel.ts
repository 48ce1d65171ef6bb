import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page, Request } from 'playwright-core';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import type { LocalService } from '@/tools/service';
import { openApp, signIn } from './app';

declare const veltraneEngine: BrowserEngineControl;

const PATIENCE_MS = 60_000;
const STEP_MS = 1_000;

type Condition = () => unknown;

export const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, disabled: false });
/** The button waits until the engine has told whether a tunnel is up already. */
export const connectButton = (page: Page) => button(page, '快速连线');
export const disconnectButton = (page: Page) => button(page, '断开连接');
export const openTab = (page: Page, name: string) => page.getByRole('tab', { name }).click();
/** The word in the head of the home page's status card. */
export const badge = (page: Page, text: string) =>
  page.getByRole('heading', { name: '连接状态' }).locator('..').getByText(text, { exact: true });

export const engineState = (page: Page) => page.evaluate(() => veltraneEngine.state());
export const hasOpened = (page: Page, opens: number) => async () => (await engineState(page)).opens >= opens;
export const changeNetwork = (page: Page, type: 'wifi' | 'cellular') =>
  page.evaluate((to) => veltraneEngine.network({ type: to }), type);
/** Keeps the next rebuild at work until the test moves the time on. */
export const slowNextOpen = (page: Page) => page.evaluate(() => veltraneEngine.playNext('boxOpen', { delayMs: 25_000 }));

/** The tunnel that the engine runs. Fails unless it is up, on the ticket that the service gave out last. */
export async function tunnelOf(page: Page, { state }: LocalService) {
  const { status, running, opens } = await engineState(page);
  assert.ok(status === 'connected' && running, `the engine is ${status}`);
  const { id, nodeId } = state.tickets.connections().at(-1) ?? {};
  const node = state.nodes.list.find((one) => one.nodeId === nodeId);
  assert.deepEqual([running.ticket?.id, running.nodeName], [id, node?.displayName]);
  return { node: running.nodeName, address: running.nodeAddress, opens };
}

/** The value beside a label of the home page, once it is a count of bytes and no longer the one before. */
export function amount(page: Page, label: '上传' | '下载', before = '0 B'): Locator {
  const row = page.getByText(label, { exact: true }).locator('../..');
  return row.getByText(/^[\d.]+ [KMG]?B$/).and(row.locator(`:not(:text-is("${before}"))`));
}

export async function expectMovingTraffic(page: Page): Promise<void> {
  for (const label of ['上传', '下载'] as const) {
    await amount(page, label, await amount(page, label).innerText()).waitFor();
  }
}

/** Waits in real time, as one must for whatever follows a write to the app's log. */
export async function until(condition: Condition): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while (!(await condition())) {
    assert.ok(Date.now() < end, `it never came to ${String(condition)}`);
    await sleep(20);
  }
}

/** Moves page and service on together, and only while no request is under way: a leap would look like its time-out. */
export function steerTime(page: Page, service: LocalService) {
  const underWay = new Set<Request>();
  page.on('request', (request) => void underWay.add(request));
  page.on('requestfinished', (request) => void underWay.delete(request));
  page.on('requestfailed', (request) => void underWay.delete(request));
  // The end of a request is not told once its page has been loaded again.
  page.on('domcontentloaded', () => underWay.clear());
  const now = () => page.evaluate(() => Date.now());

  async function step(): Promise<void> {
    await until(() => underWay.size === 0);
    service.passTime(STEP_MS);
    await page.clock.fastForward(STEP_MS);
  }

  return {
    now,

    async pass(ms: number): Promise<void> {
      const end = (await now()) + ms;
      while ((await now()) < end) await step();
    },

    /** Fails when it takes the app longer than `withinMs` on its own clock. */
    async passUntil(sign: Locator | Condition, withinMs = 60_000): Promise<void> {
      const hasCome = typeof sign === 'function' ? sign : () => sign.isVisible();
      for (let passedMs = 0; !(await hasCome()); passedMs += STEP_MS) {
        assert.ok(passedMs < withinMs, `${withinMs} ms were not enough for ${String(sign)}`);
        await step();
      }
    },
  };
}

/** Runs in the page. Keeps what shows too briefly to be waited for on a busy machine. */
function keepTrail() {
  const trail = { badges: [] as string[], toasts: [] as string[] };
  const keep = (list: string[], text?: string | null) => text && text !== list.at(-1) && list.push(text);
  new MutationObserver(() => {
    const headings = [...document.querySelectorAll('[role="heading"]')];
    const head = headings.find(({ textContent }) => textContent === '连接状态');
    keep(trail.badges, head?.nextElementSibling?.textContent);
    keep(trail.toasts, document.querySelector('[data-testid="toast.message"]')?.ariaLabel);
  }).observe(document.body, { subtree: true, childList: true, characterData: true });
  return trail;
}

/** Follows the badges and the toasts from now on. The function that it returns tells them, each in their order. */
export async function followPage(page: Page) {
  const trail = await page.evaluateHandle(keepTrail);
  return () => trail.jsonValue();
}

/** The app at its start, with a clock that the test moves on. The app must not crash meanwhile. */
export async function openSteered(t: TestContext) {
  const { page, service } = await openApp(t, { ownClock: true });
  const time = steerTime(page, service);
  const crashes: Error[] = [];
  page.on('pageerror', (error) => void crashes.push(error));
  t.after(() => assert.deepEqual(crashes, []));
  return { page, service, time };
}

/** The same, with a signed-in member on the home page. */
export async function openHome(t: TestContext) {
  const app = await openSteered(t);
  await signIn(app.page);
  await app.time.passUntil(connectButton(app.page));
  return app;
}

export async function connect(page: Page): Promise<void> {
  await connectButton(page).click();
  await badge(page, '安全连接中').waitFor();
}
