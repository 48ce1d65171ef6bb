import { chromium, type Browser, type BrowserContext, type BrowserContextOptions } from 'playwright-core';

/** Starts the Chromium that CHROMIUM names, else the one of the system. */
export function launchChromium(): Promise<Browser> {
  return chromium.launch({ executablePath: process.env['CHROMIUM'] ?? '/usr/bin/chromium', args: ['--no-sandbox'] });
}

/** A fresh browser profile, with storage of its own. */
export async function newProfile(browser: Browser, options?: BrowserContextOptions): Promise<BrowserContext> {
  const context = await browser.newContext(options);
  // The test runner's compiler wraps named functions in this helper, also those that run in the page.
  await context.addInitScript('globalThis.__name = (named) => named;');
  return context;
}
