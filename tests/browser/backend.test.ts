import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { DEVELOPMENT_ORIGINS } from '@/settings/development';
import { SEEDED_MEMBER, startService } from '@/tools/service';
import type * as ApiModule from '@/utils/api-interceptor';
import type * as TokenModule from '@/utils/credentials/token-manager';
import type * as MemberModule from '@/utils/member-api';
import type * as RetryModule from '@/utils/member-auth-retry';
import type * as PromptModule from '@/utils/notices/prompt';
import { openDevicePage } from './device-page';
import { launchChromium } from './launch';

declare const device: {
  'utils/api-interceptor': typeof ApiModule;
  'utils/member-api': typeof MemberModule;
  'utils/member-auth-retry': typeof RetryModule;
  'utils/notices/prompt': typeof PromptModule;
  'utils/credentials/token-manager': typeof TokenModule;
};

const REFRESH = 'POST /api/v1/auth/refresh';
const MODULES = ['api-interceptor', 'member-api', 'member-auth-retry', 'notices/prompt', 'credentials/token-manager'].map(
  (name) => `utils/${name}`,
);

void test('a member call finds a living origin and renews its token, until the device is revoked', async (t) => {
  const browser = await launchChromium();
  const service = await startService();
  t.after(() => Promise.all([browser.close(), service.close()]));
  const page = await openDevicePage(browser, MODULES, { veltraneServiceOrigin: service.origin });

  const signIn = () =>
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
      const calls = [
        device['utils/api-interceptor'].apiFetch('/api/v1/account/profile', undefined, { method: 'GET' }),
        callWithMemberAuth(device['utils/member-api'].getAccountProfile).then(({ data }) => data),
      ];
      return Promise.all(calls.map((call) => call.then((data) => (data as { username: string } | null)?.username, String)));
    });

  await signIn();
  const revive = service.faults.set(DEVELOPMENT_ORIGINS[0], { transport: 'refused' });
  const [overNextOrigin] = await profiles();
  assert.equal(overNextOrigin, SEEDED_MEMBER.username);
  revive();
  service.state.devices.expireAccessTokens();
  assert.deepEqual(await profiles(), [SEEDED_MEMBER.username, SEEDED_MEMBER.username]);
  assert.equal(service.requests(REFRESH).length, 1);

  // A sign-in overtakes the refresh.
  service.state.devices.expireAccessTokens();
  service.faults.set(REFRESH, { delayMs: 500 });
  const late = profiles();
  while (service.requests(REFRESH).length === 1) await sleep(5);
  const tokens = await signIn();
  assert.deepEqual(await late, [SEEDED_MEMBER.username, SEEDED_MEMBER.username]);
  assert.deepEqual(await storedTokens(), tokens);

  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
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
