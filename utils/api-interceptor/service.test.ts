import { DEVELOPMENT_ORIGINS } from '@/settings/development';
import { joinAsMember, signIn } from '@/tests/fixtures/signed-in-member';
import { until } from '@/tests/fixtures/until';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import { PUBLISHED_API_ORIGINS } from '@/tools/service/published';
import { getApiRouteStatus, setDynamicApiOrigins } from '@/utils/backend/fetch';
import { asRecord } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { showBrandedAlert } from '@/utils/notices/prompt';
import { apiFetch } from '.';

jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: jest.fn() }));

const PROFILE = '/api/v1/account/profile';
let service: LocalService;

const profile = () => apiFetch(PROFILE, undefined, { method: 'GET' });
const settle = () => new Promise((resolve) => setTimeout(resolve, 20));

beforeEach(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  jest.mocked(showBrandedAlert).mockClear();
  service = await joinAsMember();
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

it('only repeats a call whose refusal comes after another one has renewed the token', async () => {
  service.state.devices.expireAccessTokens();
  const refreshed = until(() => service.requests(PROFILE).length > 2);
  service.faults.set(`GET ${PROFILE}`, { after: true, heldUntil: refreshed, times: 1 });
  const names = (await Promise.all([profile(), profile()])).map((data) => asRecord(data)?.['username']);
  expect(names).toEqual([SEEDED_MEMBER.username, SEEDED_MEMBER.username]);
  expect(service.requests('POST /api/v1/auth/refresh')).toHaveLength(1);
});

it('tells the member of a revoked device once, and spares a session that began meanwhile', async () => {
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  const nextSignIn = until(() => service.requests(PROFILE).length > 0).then(signIn);
  service.faults.set(`GET ${PROFILE}`, { heldUntil: nextSignIn, times: 1 });
  await expect(profile()).rejects.toMatchObject({ code: 401 });
  await settle();
  expect(showBrandedAlert).not.toHaveBeenCalled();
  expect(await profile()).toMatchObject({ username: SEEDED_MEMBER.username });

  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  const results = await Promise.allSettled([profile(), profile()]);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  await until(() => jest.mocked(showBrandedAlert).mock.calls.length > 0);
  expect(showBrandedAlert).toHaveBeenCalledTimes(1);
});

it.each([
  ['TOKEN_INVALID', 0],
  ['DEVICE_SESSION_REVOKED', 1],
])('ends the session once when its renewal is refused with %s', async (refuse, alerts) => {
  service.state.devices.expireAccessTokens();
  service.faults.set('POST /api/v1/auth/refresh', { refuse });
  const told = jest.fn();
  const stop = tokenManager.onTokenExpired(told);
  // A phone's store takes its time, which leaves room for a second sign-out.
  const read = jest.spyOn(tokenManager, 'getToken').mockImplementation(() => settle().then(() => null));
  await Promise.allSettled([profile(), profile()]);
  await until(() => told.mock.calls.length > 0 && jest.mocked(showBrandedAlert).mock.calls.length >= alerts);
  await settle();
  read.mockRestore();
  stop();
  expect([told.mock.calls.length, jest.mocked(showBrandedAlert).mock.calls.length]).toEqual([1, alerts]);
});
