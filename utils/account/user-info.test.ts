/*
 * Checks which answers UserInfoManager keeps, for how long and for which token, with the requests
 * counted at a played backend. The clock is faked, so the five minutes of the cache pass at once.
 */
import { playPlainUser, storeSignIn } from '@/tests/fixtures/plain-user';
import { declined, ROUTES } from '@/tools/service/plain';
import { tokenManager } from '@/utils/credentials/token-manager';
import { UserInfoManager } from './user-info';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
jest.mock('@/utils/notices/toast', () => ({ showToast: jest.fn() }));

let world: Awaited<ReturnType<typeof playPlainUser>>;
let manager: UserInfoManager;

const asked = () => world.service.received(ROUTES.userInfo).length;

beforeEach(async () => {
  jest.useFakeTimers();
  jest.spyOn(console, 'error').mockImplementation();
  world = await playPlainUser();
  // Sign-ins from here on get a token without the id; the one that playPlainUser made still names
  // it, which the first test uses.
  world.plain.sessions.terms.namesUserId = false;
  manager = new UserInfoManager();
});
afterEach(() => jest.useRealTimers());

it('asks nothing when the token names the user, or when there is no token', async () => {
  expect(await manager.getUserId()).toBe(world.user.id);
  await tokenManager.clearToken();
  expect([await manager.getUserId(), asked()]).toEqual([null, 0]);
});

it('keeps the answer for five minutes, and longer when the backend fails, but never for another token', async () => {
  const { user } = await storeSignIn(world.service);
  await manager.getUserId();
  await jest.advanceTimersByTimeAsync(299_999);
  expect([await manager.getUserId(), asked()]).toEqual([user.id, 1]);
  // At exactly 300,000 ms the record is too old and a second request goes out; it fails, so the
  // old record serves.
  await jest.advanceTimersByTimeAsync(1);
  world.service.faults.set(ROUTES.userInfo, declined('down', null, 500));
  expect([await manager.getUserId(), asked()]).toEqual([user.id, 2]);
  await storeSignIn(world.service, 'daily');
  expect(await manager.getUserId()).toBeNull();
});

it("does not serve one account's late answer to the next", async () => {
  await storeSignIn(world.service);
  world.service.faults.set(ROUTES.userInfo, { delayMs: 1_000, times: 1 });
  void manager.getUserId();
  // Lets the first request leave under the old token, so that its answer comes after lastToken has
  // changed and must not be cached.
  await jest.advanceTimersByTimeAsync(0);
  const { user } = await storeSignIn(world.service, 'daily');
  await manager.getUserId();
  await jest.advanceTimersByTimeAsync(1_000);
  expect(await manager.getUserId()).toBe(user.id);
});
