import { DEVELOPMENT_ORIGINS } from '@/settings/development';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import { PUBLISHED_API_ORIGINS } from '@/tools/service/published';
import { getApiRouteStatus, setDynamicApiOrigins } from '@/utils/backend-fetch';
import { asRecord } from '@/utils/check';
import { loginMember } from '@/utils/member-api';
import { showBrandedAlert } from '@/utils/prompt';
import { tokenManager } from '@/utils/token-manager';
import { apiFetch } from '.';

jest.mock('@/utils/prompt', () => ({ showBrandedAlert: jest.fn() }));

const PROFILE = '/api/v1/account/profile';
let service: LocalService;

const profile = (method = 'GET') => apiFetch(PROFILE, undefined, { method });

async function signIn(): Promise<void> {
  const data = asRecord((await loginMember(SEEDED_MEMBER)).data);
  await tokenManager.setMemberToken(String(data?.['token']));
  await tokenManager.setMemberRefreshToken(String(data?.['refreshToken']));
}

beforeEach(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  service = await joinLocalService();
  await signIn();
});
afterEach(() => service.close());

it('reaches the backend over the next origin, and over a published one when all others are dead', async () => {
  const [first, second] = DEVELOPMENT_ORIGINS;
  service.faults.set(first, { transport: 'refused' });
  expect(await profile()).toMatchObject({ username: SEEDED_MEMBER.username });
  service.faults.set(second, { transport: 'dns' });
  setDynamicApiOrigins(PUBLISHED_API_ORIGINS);
  expect(await profile()).toMatchObject({ username: SEEDED_MEMBER.username });
  expect(getApiRouteStatus().current).toMatch(/^edge-/);
});

it('renews an expired token once for all calls', async () => {
  service.state.devices.expireAccessTokens();
  const names = (await Promise.all([profile(), profile()])).map((data) => asRecord(data)?.['username']);
  expect(names).toEqual([SEEDED_MEMBER.username, SEEDED_MEMBER.username]);
  expect(service.requests('POST /api/v1/auth/refresh')).toHaveLength(1);
});

it('tells the member of a revoked device once, and spares a session that began meanwhile', async () => {
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  service.faults.set(`GET ${PROFILE}`, { delayMs: 200, times: 1 });
  const old = profile().catch((error: unknown) => error);
  while (service.requests(PROFILE).length === 0) await new Promise((resolve) => setTimeout(resolve, 5));
  await signIn();
  expect(await old).toMatchObject({ code: 401 });
  expect(showBrandedAlert).not.toHaveBeenCalled();
  expect(await profile()).toMatchObject({ username: SEEDED_MEMBER.username });

  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  const results = await Promise.allSettled([profile(), profile()]);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  while (await tokenManager.getMemberToken()) await new Promise((resolve) => setTimeout(resolve, 5));
  expect(showBrandedAlert).toHaveBeenCalledTimes(1);
});
