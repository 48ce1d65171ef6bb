/*
 * Drives callWithMemberAuth against a local service that each test upsets through its state and
 * its faults, then checks what reached the service, what came back and what is left in the secure
 * store. Before each test a member is joined, so calls start with stored tokens; the test expires
 * or revokes them and makes its calls. The number of refresh requests shows whether a renewal was
 * shared, repeated or left out. The failing store operations and the API route outlast a single
 * test, so they are put back around each one.
 */
import { DEVELOPMENT_ORIGINS } from '@/settings/development';
import { joinAsMember, signIn } from '@/tests/fixtures/signed-in-member';
import { until } from '@/tests/fixtures/until';
import { failing, secrets } from '@/tests/platform/secure-store';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import { PUBLISHED_API_ORIGINS } from '@/tools/service/published';
import { clearApiRouteForMemberDenied, getApiRouteStatus, setDynamicApiOrigins } from '@/utils/backend/fetch';
import { tokenManager } from '@/utils/credentials/token-manager';
import { getAccountProfile, getDevices, getMyUsage } from '@/utils/member-api';
import { showBrandedAlert } from '@/utils/notices/prompt';
import { callWithMemberAuth } from '.';

jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: jest.fn() }));

const REFRESH = 'POST /api/v1/auth/refresh';
let service: LocalService;

beforeEach(async () => {
  jest.spyOn(console, 'log').mockImplementation();
  // The mock is shared by the whole file, and the test of the revoked device counts its calls from
  // zero.
  jest.mocked(showBrandedAlert).mockClear();
  failing.clear();
  service = await joinAsMember();
});
afterEach(() => {
  clearApiRouteForMemberDenied('member_denied');
  // Returning the promise makes Jest wait for the close before the next test joins its own
  // service.
  return service.close();
});

it('renews an expired access token once for all calls that need it', async () => {
  service.state.devices.expireAccessTokens();
  // All three calls start before any is awaited, so they meet the same expired token together.
  const results = await Promise.all([getAccountProfile, getDevices, getMyUsage].map(callWithMemberAuth));
  expect(results.map((result) => result.ok)).toEqual([true, true, true]);
  expect(service.requests(REFRESH)).toHaveLength(1);
});

it('renews again with the refresh token that the last renewal brought', async () => {
  for (const renewals of [1, 2]) {
    service.state.devices.expireAccessTokens();
    expect(await callWithMemberAuth(getAccountProfile)).toMatchObject({ ok: true });
    // The service counts on through both rounds, so the expected length is the number of the
    // round: 1, then 2.
    expect(service.requests(REFRESH)).toHaveLength(renewals);
  }
});

it('moves to a published origin with the call that finds the built-in ones dead, and renews its token there', async () => {
  setDynamicApiOrigins(PUBLISHED_API_ORIGINS);
  for (const origin of DEVELOPMENT_ORIGINS) service.faults.set(origin, { transport: 'refused' });
  service.state.devices.expireAccessTokens();
  expect(await callWithMemberAuth(getAccountProfile)).toMatchObject({ ok: true });
  // Comparing the whole list of hosts checks two things: there was a single renewal, and it went
  // to the origin that the route has moved to.
  expect(service.requests(REFRESH).map(({ host }) => host)).toEqual([getApiRouteStatus().current]);
});

it.each([
  ['the refresh', REFRESH],
  ['the call', 'GET /api/v1/account/profile'],
])('does nothing in the name of a member who signs in during %s, and leaves his tokens alone', async (_, delayed) => {
  service.state.devices.expireAccessTokens();
  // The sign-in starts only once the delayed request has reached the service, and the answer to
  // that request is held until the sign-in is done. The old call therefore gets its answer when
  // the store already holds the new tokens.
  const nextSignIn = until(() => service.requests(delayed).length > 0).then(signIn);
  // A copy is needed, because the live map would show later changes on both sides of the
  // comparison.
  const after = nextSignIn.then(() => new Map(secrets));
  service.faults.set(delayed, { heldUntil: after, times: 1 });
  expect(await callWithMemberAuth(getAccountProfile)).toMatchObject({ ok: false, errorCode: 'ACCOUNT_CHANGED' });
  // One request means that the call was not repeated with the token of the new sign-in.
  expect(service.requests('GET /api/v1/account/profile')).toHaveLength(1);
  expect(secrets).toEqual(await after);
});

// The last column is how often the end of the session is announced: 1 where the session is lost, 0
// where it is kept.
it.each([
  ['is refused', () => service.faults.set(REFRESH, { refuse: 'TOKEN_INVALID' }), 1],
  ['has no token', () => secrets.delete('member_refresh_token'), 1],
  ['may work later', () => service.faults.set(REFRESH, { refuse: 'BACKEND_TEMPORARY_FAILURE' }), 0],
  ['is blocked by a firewall', () => service.faults.set(REFRESH, { status: 403, body: '<html>' }), 0],
  ['is refused by a bare 401, like the call', () => service.faults.set('/api/v1/*', { status: 401, body: '' }), 1],
  ['is answered so by a published origin, which may be a stranger', () => {
    setDynamicApiOrigins(PUBLISHED_API_ORIGINS);
    for (const origin of DEVELOPMENT_ORIGINS) service.faults.set(origin, { transport: 'refused' });
    service.faults.set(REFRESH, { status: 401, body: '' });
  }, 0],
])('hands the refusal back when the renewal %s, and ends only a lost session, once', async (_, upset, ends) => {
  service.state.devices.expireAccessTokens();
  upset();
  const told = jest.fn();
  const stop = tokenManager.onTokenExpired(told);
  const results = await Promise.all([getAccountProfile, getDevices].map(callWithMemberAuth));
  stop();
  expect(results).toMatchObject([{ httpStatus: 401 }, { httpStatus: 401 }]);
  // Two calls fail together but may announce the end only once. The token must be gone exactly
  // when it was announced: [1, false] or [0, true].
  expect([told.mock.calls.length, secrets.has('member_token')]).toEqual([ends, ends === 0]);
});

it('signs a revoked device out and does not try to renew its tokens', async () => {
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  const results = await Promise.all([callWithMemberAuth(getAccountProfile), callWithMemberAuth(getDevices)]);
  expect(results.map((result) => result.errorCode)).toEqual(['DEVICE_SESSION_REVOKED', 'DEVICE_SESSION_REVOKED']);
  // The alert may come after both calls have returned, so it is waited for before it is counted.
  await until(() => jest.mocked(showBrandedAlert).mock.calls.length > 0);
  expect(showBrandedAlert).toHaveBeenCalledTimes(1);
  expect(service.requests(REFRESH)).toHaveLength(0);
});

it('spares a sign-in that came while an older call was told that its device is revoked', async () => {
  // The new sign-in happens inside the call, after the refusal has come but before
  // callWithMemberAuth sees it. The refusal thus belongs to a session that is no longer the stored
  // one.
  const call = callWithMemberAuth(async (token) => {
    service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
    const result = await getAccountProfile(token);
    await signIn();
    return result;
  });
  expect(await call).toMatchObject({ errorCode: 'DEVICE_SESSION_REVOKED' });
  // Leaves time for a sign-out that might run after the result was handed back, so that the last
  // call would notice it.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(await callWithMemberAuth(getAccountProfile)).toMatchObject({ ok: true });
});

it('renews only once, and makes no call without a token, which is not the same as one that cannot be read', async () => {
  const call = jest.fn().mockResolvedValue({ ok: false, httpStatus: 401, errorCode: 'TOKEN_INVALID', code: 401 });
  expect(await callWithMemberAuth(call)).toMatchObject({ httpStatus: 401 });
  // The call is refused each time: once with the stored token and once after the renewal. Then it
  // stops, which gives 2 calls and 1 refresh.
  expect([call.mock.calls.length, service.requests(REFRESH).length]).toEqual([2, 1]);
  failing.add('get');
  expect(await callWithMemberAuth(call)).toMatchObject({ ok: false, httpStatus: 0, errorCode: 'MEMBER_TOKEN_UNREADABLE' });
  failing.clear();
  await tokenManager.clearMemberToken();
  expect(await callWithMemberAuth(call)).toMatchObject({ ok: false, httpStatus: 0, errorCode: 'NO_MEMBER_TOKEN' });
  // Still the 2 from above: neither the unreadable nor the missing token let the call run.
  expect(call).toHaveBeenCalledTimes(2);
});
