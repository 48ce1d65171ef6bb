/*
 * Runs fetchCurrentAnnouncement against a local service as a signed-in member, and checks the
 * result for a good answer, an expired token, a blocked origin, several failures and a revoked
 * device.
 */
import { joinAsMember } from '@/tests/fixtures/signed-in-member';
import { until } from '@/tests/fixtures/until';
import type { LocalService } from '@/tools/service';
import { ANNOUNCEMENT_ROUTE, WELCOME } from '@/tools/service/announcements';
import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fetchCurrentAnnouncement } from './fetch';

let service: LocalService;

beforeEach(async () => {
  service = await joinAsMember();
});
afterEach(() => service.close());

it('reads the announcement, also with a token that must be renewed first', async () => {
  expect(await fetchCurrentAnnouncement()).toMatchObject({ kind: 'absent' });
  service.state.announcements.publish(WELCOME);
  // The next request carries a token that the service no longer takes, so a renewal must come
  // before the announcement can be read.
  service.state.devices.expireAccessTokens();
  expect(await fetchCurrentAnnouncement()).toMatchObject({ kind: 'present', announcement: WELCOME });
});

it('reads it where the first built-in origin is blocked and another answers', async () => {
  service.state.announcements.publish(WELCOME);
  service.faults.set(readNativeRuntimeConfig().u, { transport: 'dns' });
  expect(await fetchCurrentAnnouncement()).toMatchObject({ kind: 'present' });
});

it.each([
  [{ transport: 'reset' }, 'network', 'NETWORK_ERROR'],
  [{ status: 404, body: 'gone' }, 'http', 'status=404'],
  [{ body: '<html>' }, 'shape', 'body'],
] as const)('tells what went wrong: %j', async (fault, reason, detail) => {
  service.faults.set(ANNOUNCEMENT_ROUTE, fault);
  expect(await fetchCurrentAnnouncement()).toEqual({ kind: 'fail', reason, detail });
});

it('ends the session of a removed device, and asks no more', async () => {
  service.state.devices.revokeSignedIn('member');
  await fetchCurrentAnnouncement();
  // The session may end after the fetch has returned, so the test waits for the member token to
  // go.
  await until(async () => !(await tokenManager.getMemberToken()));
  expect(await fetchCurrentAnnouncement()).toEqual({ kind: 'fail', reason: 'network', detail: 'NO_MEMBER_TOKEN' });
  // An empty list shows that the removed device did not try to renew its token either.
  expect(service.requests('POST /api/v1/auth/refresh')).toEqual([]);
});
