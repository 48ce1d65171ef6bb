import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { openApp, signIn } from './app';

/** The button waits until the engine has told whether a tunnel is up already. */
const connectButton = (page: Page) => page.getByRole('button', { name: '快速连线', disabled: false });
const disconnectButton = (page: Page) => page.getByRole('button', { name: '断开连接', disabled: false });

void test('a member connects, loads the app again beside the running tunnel, and disconnects', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  await connectButton(page).click();
  await page.getByText('安全连接中').waitFor();
  await page.getByText('00:00:02').waitFor();
  assert.equal(service.state.tickets.connections().length, 1);

  await page.reload();
  await disconnectButton(page).click();
  await page.getByText('未连接').waitFor();
  await connectButton(page).waitFor();
});
