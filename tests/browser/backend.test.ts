/*
 * Checks in Chromium, against a local service, that the app keeps reaching its backend and keeps
 * sessions apart. The first test calls the request and token modules directly in a page without
 * screens; the others tap through the app itself. Faults are set on the service by origin or by
 * route, and what the service recorded (requests, connections) is then compared with what the page
 * shows. Setup order matters: a fault or a held route has to be in place before the tap whose
 * requests it should meet.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page, Route } from 'playwright-core';
import { DEVELOPMENT_ORIGINS } from '@/settings/development';
import { ORIGIN_MIRRORS } from '@/settings/origins';
import { SEEDED_MEMBER, startService, type LocalService } from '@/tools/service';
import type { Fault } from '@/tools/service/faults';
import { PUBLISHED_API_ORIGINS } from '@/tools/service/published';
import type * as ApiModule from '@/utils/api-interceptor';
import type * as TokenModule from '@/utils/credentials/token-manager';
import type * as MemberModule from '@/utils/member-api';
import type * as RetryModule from '@/utils/member-auth-retry';
import type * as PromptModule from '@/utils/notices/prompt';
import { arriveAt, openApp, signIn } from './app';
import { openDevicePage } from './device-page';
import { launchChromium } from './launch';
import { connectButton, disconnectButton, engineState, until } from './tunnel';

/**
 * Types only: the object itself is put on the page's global scope by the bundle that
 * `openDevicePage` builds. It can therefore be used only inside `page.evaluate` callbacks, and its
 * keys have to match the names in `MODULES`.
 */
declare const device: {
  'utils/api-interceptor': typeof ApiModule;
  'utils/member-api': typeof MemberModule;
  'utils/member-auth-retry': typeof RetryModule;
  'utils/notices/prompt': typeof PromptModule;
  'utils/credentials/token-manager': typeof TokenModule;
};

const REFRESH = 'POST /api/v1/auth/refresh';
/**
 * The slash in `utils/...` matters: `openDevicePage` takes a name with a slash as a path from the
 * root, and looks for one without it under `platform/`.
 */
const MODULES = ['api-interceptor', 'member-api', 'member-auth-retry', 'notices/prompt', 'credentials/token-manager'].map(
  (name) => `utils/${name}`,
);

void test('a member call finds a living origin and renews its token, until the device is revoked', async (t) => {
  const browser = await launchChromium();
  const service = await startService();
  t.after(() => Promise.all([browser.close(), service.close()]));
  const page = await openDevicePage(browser, MODULES, { veltraneServiceOrigin: service.origin });

  // Signs in through the member API and stores both tokens as the app's session. The pair comes
  // back in the same order as from `storedTokens`, so that the two can be compared directly.
  const storeSession = () =>
    page.evaluate(async (member) => {
      const { tokenManager } = device['utils/credentials/token-manager'];
      const { data } = await device['utils/member-api'].loginMember(member);
      const { token, refreshToken } = data as { token: string; refreshToken: string };
      await tokenManager.setMemberToken(token);
      await tokenManager.setMemberRefreshToken(refreshToken);
      return [token, refreshToken];
    }, SEEDED_MEMBER);
  const storedTokens = () =>
    page.evaluate(() => {
      const { tokenManager } = device['utils/credentials/token-manager'];
      return Promise.all([tokenManager.getMemberToken(), tokenManager.getMemberRefreshToken()]);
    });
  /** Asks at once through the JSON client and through the member service's own. */
  const profiles = () =>
    page.evaluate(() => {
      const { callWithMemberAuth } = device['utils/member-auth-retry'];
      // The two clients answer differently: `apiFetch` yields the data itself,
      // `callWithMemberAuth` a reply whose `data` is taken out here. Both calls have started
      // before either is awaited.
      const calls = [
        device['utils/api-interceptor'].apiFetch('/api/v1/account/profile', undefined, { method: 'GET' }),
        callWithMemberAuth(device['utils/member-api'].getAccountProfile).then(({ data }) => data),
      ];
      // A failed call becomes its error text instead of rejecting, so one failure does not hide
      // the other result. Data that is null, or has no username, becomes undefined.
      return Promise.all(calls.map((call) => call.then((data) => (data as { username: string } | null)?.username, String)));
    });

  await storeSession();
  // `set` returns the function that lifts the fault again. While the first origin refuses, both
  // clients must still get the profile from another one.
  const revive = service.faults.set(DEVELOPMENT_ORIGINS[0], { transport: 'refused' });
  assert.deepEqual(await profiles(), [SEEDED_MEMBER.username, SEEDED_MEMBER.username]);
  revive();
  service.state.devices.expireAccessTokens();
  assert.deepEqual(await profiles(), [SEEDED_MEMBER.username, SEEDED_MEMBER.username]);
  // Two calls met the expired token at the same time, yet they have to share one refresh.
  assert.equal(service.requests(REFRESH).length, 1);

  // A sign-in overtakes the refresh. What was asked in the name of the session before is not repeated in its own.
  service.state.devices.expireAccessTokens();
  // The delay keeps the refresh under way long enough for the sign-in below to store its tokens
  // first.
  service.faults.set(REFRESH, { delayMs: 500 });
  const late = profiles();
  // The count includes the refresh from before, so the loop ends when the second one is recorded.
  while (service.requests(REFRESH).length === 1) await sleep(5);
  const tokens = await storeSession();
  assert.deepEqual(await late, ['Error: HTTP 错误: 401 Unauthorized', undefined]);
  // The refresh that finishes late must not overwrite the tokens of the newer sign-in.
  assert.deepEqual(await storedTokens(), tokens);

  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  // Not awaited here, since it resolves only after one second. Meanwhile the two calls of
  // `profiles` fail for the same reason, and the member must be prompted once, not twice.
  const prompts = page.evaluate(
    () =>
      new Promise<string[]>((resolve) => {
        const titles: string[] = [];
        device['utils/notices/prompt'].setGlobalPromptManager(({ request }) => void titles.push(request.title));
        setTimeout(() => resolve(titles), 1_000);
      }),
  );
  await profiles();
  assert.deepEqual(await prompts, ['登录已失效']);
});

/** One tap each; the service hears of both. */
async function connectAndDisconnect(page: Page, { state }: LocalService): Promise<void> {
  await connectButton(page).click();
  await page.getByText('安全连接中').waitFor();
  // Expects exactly one open connection, so the caller must start with none. The wait at the end
  // restores that state, which lets the function be called repeatedly.
  assert.equal(state.tickets.connections().length, 1);
  await disconnectButton(page).click();
  await until(() => state.tickets.connections().length === 0);
}

function block({ faults }: LocalService, addresses: readonly string[], fault: Fault): void {
  for (const address of addresses) faults.set(new URL(address).origin, fault);
}

const REFUSING: Fault = { transport: 'refused' };
/** Longer than any request waits. */
const HANGING: Fault = { delayMs: 20_000, transport: 'timeout' };

for (const [how, fault] of [['refuses', REFUSING], ['hangs', HANGING]] as const) {
  void test(`every first tap works while the base origin ${how} and the mirrors are blocked`, async (t) => {
    // Only the first development origin is blocked besides the mirrors, which leaves the other
    // development origins as the way through.
    const { page, service, visit } = await openApp(t, {
      prepare: (fresh) => block(fresh, [DEVELOPMENT_ORIGINS[0], ...ORIGIN_MIRRORS.production], fault),
    });
    await signIn(page);
    await connectAndDisconnect(page, service);
    await connectAndDisconnect(page, service);
    // Loading the app again must keep both the session and a working origin: the third connect
    // succeeds, and the login count below stays at one.
    await visit('/');
    await connectAndDisconnect(page, service);
    assert.equal(service.requests('POST /api/v1/auth/login').length, 1);
  });
}

void test('a start fetches the published origins, which carry a member when all built-in ones are blocked', async (t) => {
  const { page, service, visit } = await openApp(t);
  // The published origins must be in local storage before the built-in ones are blocked, as the
  // next start depends on that stored pool.
  await page.waitForFunction(() => Object.keys(localStorage).some((key) => key.includes('apiOrigins:pool')));
  block(service, [...DEVELOPMENT_ORIGINS, ...ORIGIN_MIRRORS.production], REFUSING);
  await visit('/');
  // Requests that carry `_ts` do not count. One without it has to reach a published origin before
  // the sign-in begins.
  const isChosen = () => PUBLISHED_API_ORIGINS.flatMap((origin) => service.requests(origin)).some(({ query }) => !query.has('_ts'));
  await until(isChosen);
  await signIn(page);
  await connectAndDisconnect(page, service);
});

void test('a tap on connect leads to the sign-in once the session cannot be renewed', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  await connectButton(page).waitFor();
  // Ends the sessions on the service alone. The page still offers to connect, and learns of the
  // loss through the tap.
  service.state.devices.endSessions(service.state.accounts.named(SEEDED_MEMBER.username));
  await connectButton(page).click();
  await arriveAt(page, '/login');
});

void test('a connect that begins during a sign-out opens no tunnel, not even for the next member', async (t) => {
  const { page, service } = await openApp(t);
  // Holds matching requests by neither continuing nor answering them. The returned function waits
  // for the first one and gives that same route however often it is called, so `removal` can first
  // serve as a signal and later release the request.
  const holdBack = async (path: string) => {
    const held: Route[] = [];
    await page.route(`**${path}`, (route) => void held.push(route));
    return () => until(() => held.length > 0).then(() => held[0]!);
  };
  await signIn(page);
  await connectButton(page).waitFor();
  const removal = await holdBack('/api/v1/auth/push-tokens');
  const ticket = await holdBack(service.state.tickets.config.ticketEndpoint);

  await page.getByText('设置', { exact: true }).click();
  await page.getByText('账号与装置').click();
  await page.getByText('退出登录').click();
  await page.getByTestId('logout.confirm').click();
  // Once this request is held, the sign-out has begun and cannot finish, and the connect below
  // falls in between.
  await removal();
  await page.goBack();
  await page.getByText('首页', { exact: true }).click();
  await connectButton(page).click();
  // The service issues the ticket now; the app gets it only when the next session has begun.
  const asked = await ticket();
  // Fetches the answer without handing it to the page. The app's request is sent to the service's
  // origin with just its path.
  const response = await asked.fetch({ url: service.origin + new URL(asked.request().url()).pathname });
  assert.equal(response.status(), 200);
  await (await removal()).continue();
  await arriveAt(page, '/login');

  await signIn(page);
  // The ticket asked for in the old session arrives now, in the new one, and must be dropped.
  await asked.fulfill({ response });
  await connectButton(page).waitFor();
  // There is no event to wait for when nothing should happen, so a wrongly opened tunnel gets this
  // time to show itself.
  await sleep(1_500);
  assert.equal((await engineState(page)).status, 'disconnected');
});
