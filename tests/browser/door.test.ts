/*
 * Opens the plain app in a browser with an account at hand and counts the requests that reach the
 * login route, across two visits, a sign-out and a sign-in under another brand.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ROUTES } from '@/tools/service/plain';
import type { BrowserAuthControl } from '@/utils/launch/door.web';
import { arriveAt, signIn } from './app';
import { doorOf, openPlainApp } from './plain';

declare const veltraneAuth: BrowserAuthControl;

test('the door signs in only when nobody is, and the tab keeps its brand until it is told another', async (t) => {
  const { page, service, plain, visit } = await openPlainApp(t, { account: 'daily' });
  const signedIn = () => plain.sessions.all().map(({ user, brand }) => `${user.username} of ${brand}`);
  for (const path of ['/', doorOf('timed')]) {
    await visit(path);
    await arriveAt(page, '/dashboard');
  }
  // Two visits, one login: the second address has to find the session that the first one made.
  assert.deepEqual([signedIn(), service.requests(ROUTES.login).length], [['daily of plain'], 1]);

  await page.evaluate(() => veltraneAuth.signOut());
  await arriveAt(page, '/login');
  await visit('/?brand=veltrane');
  await signIn(page);
  // Still the 1 from the start, so the sign-in under the other brand did not go through this
  // route.
  assert.equal(service.requests(ROUTES.login).length, 1);
});
