import type { TestContext } from 'node:test';
import { DEVELOPMENT_PLAIN_BRAND } from '@/settings/development';
import type { SeededUser } from '@/tools/service/plain';
import { arriveAt, openApp, type Circumstances } from './app';

/** Null leaves the user signed out. */
export const doorOf = (account: SeededUser | null) => `/?brand=${DEVELOPMENT_PLAIN_BRAND}&account=${account ?? ''}`;

/**
 * Opens the app as the brand without members, and resolves once the user is on the dashboard or, without an account,
 * on the sign-in screen. A reload keeps the brand.
 */
export async function openPlainApp(
  t: TestContext,
  { account = 'plain', ...circumstances }: Omit<Circumstances, 'path'> & { account?: SeededUser | null } = {},
) {
  const app = await openApp(t, { ...circumstances, path: doorOf(account) });
  await arriveAt(app.page, account ? '/dashboard' : '/login');
  return { ...app, plain: app.service.state.plain };
}
