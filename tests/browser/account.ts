import type { Page } from 'playwright-core';
import { button, openTab } from './tunnel';

/** Somebody whom the service does not know yet. */
export const NEWCOMER = { username: 'newcomer', email: 'newcomer@veltrane.test', password: 'Secret 2026' };

export async function fill(page: Page, texts: Record<string, string>): Promise<void> {
  for (const [testID, text] of Object.entries(texts)) await page.getByTestId(testID).fill(text);
}

/** All of the newcomer's form but the mailed code. */
export const fillRegistration = (page: Page) =>
  fill(page, {
    'register.username': NEWCOMER.username,
    'register.email': NEWCOMER.email,
    'register.password': NEWCOMER.password,
    'register.confirmPassword': NEWCOMER.password,
  });

/** All digits come at once, as from a paste or an autofill. */
export async function pasteCode(page: Page, code: string | null): Promise<void> {
  await page.getByTestId('register.otp.0').focus();
  await page.keyboard.insertText(code ?? '');
}

/** The way that a member takes, which leaves the dashboard behind the screen. */
export async function openDevices(page: Page, placesTaken = 2): Promise<void> {
  await openTab(page, '设置');
  await button(page, '账号与装置').click();
  await page.getByText(`${placesTaken} / 3`).waitFor();
}
