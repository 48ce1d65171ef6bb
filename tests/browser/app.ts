import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, resolve } from 'node:path';
import { after, type TestContext } from 'node:test';
import type { Browser, Page } from 'playwright-core';
import { SEEDED_MEMBER, startService, type LocalService } from '@/tools/service';
import { launchChromium, newProfile } from './launch';

const BUILD = resolve(__dirname, '../..', process.env['BUILDS'] ?? 'dist', 'web');
const TYPES: Record<string, string> = { '.js': 'text/javascript', '.html': 'text/html', '.css': 'text/css' };

let browser: Promise<Browser> | undefined;
let site: Promise<string> | undefined;
after(async () => (await browser)?.close());

/** Serves the built app for as long as the test's process lives. A path without a file is a page of the app. */
async function serveBuild(): Promise<string> {
  if (!existsSync(join(BUILD, 'index.html'))) throw new Error('There is no build to test: run "npm run build:web".');
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://app');
    const path = extname(pathname) ? decodeURIComponent(pathname) : '/index.html';
    readFile(join(BUILD, path)).then(
      (content) => response.setHeader('content-type', TYPES[extname(path)] ?? 'application/octet-stream').end(content),
      () => response.writeHead(404).end(),
    );
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  server.unref();
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

export interface Circumstances {
  /** Where the app starts. */
  path?: string;
  /** Changes the service before the app asks it anything. */
  prepare?: (service: LocalService) => void;
  /** The page gets a clock that runs as usual, and that `page.clock` can move on. */
  ownClock?: boolean;
}

/**
 * Opens the built app on a phone of its own, against a service of its own; both close after the test.
 *
 *   const { page, service } = await openApp(t);
 *   await signIn(page);
 */
export async function openApp(t: TestContext, { path: firstPath = '/', prepare, ownClock }: Circumstances = {}) {
  browser ??= launchChromium();
  site ??= serveBuild();
  const service = await startService({ port: 0 });
  prepare?.(service);
  const profile = await newProfile(await browser, { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });
  t.after(async () => {
    await profile.close();
    await service.close();
  });
  await profile.addInitScript((origin) => void Object.assign(globalThis, { veltraneServiceOrigin: origin }), service.origin);
  if (ownClock) await profile.clock.install();
  const page = await profile.newPage();
  // It ends what hangs, and judges no speed.
  page.setDefaultTimeout(60_000);
  const origin = await site;
  /** Starts the app anew at this path, as a reload does. */
  const visit = (path: string) => page.goto(origin + path);
  await visit(firstPath);
  return { page, service, visit };
}

/** Resolves once the app shows the page of this path. */
export function arriveAt(page: Page, path: string): Promise<void> {
  return page.waitForURL((url) => url.pathname.replace(/\/\([a-z]+\)/g, '') === path);
}

/** From the sign-in screen to the dashboard. */
export async function signIn(page: Page, { username, password }: { username: string; password: string } = SEEDED_MEMBER) {
  await page.getByTestId('login.username').fill(username);
  await page.getByTestId('login.password').fill(password);
  await page.getByTestId('login.submit').click();
  await arriveAt(page, '/dashboard');
}
