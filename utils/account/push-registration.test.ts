/*
 * Runs registration, removal and the following of a changed token against a local service, with
 * the push platform, the project id and the logger mocked. Each test starts with a signed-in
 * member and a phone that grants the permission. Results are read from the service's device list,
 * from console lines gathered in notes and from the stored hash of the followed token. The last
 * test takes the branch for brands without member sign-in.
 */
import { push } from '@/platform/push';
import { runtimeConfig } from '@/platform/simulated/box';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { until } from '@/tests/fixtures/until';
import { stored } from '@/tests/platform/key-value';
import { native } from '@/tests/platform/native-modules';
import { SEEDED_MEMBER, type LocalService } from '@/tools/service';
import { asRecord, asText } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { loginMember } from '@/utils/member-api';
import { registerPushToken, removePushToken, setupTokenRefreshListener } from './push-registration';

const TOKEN = 'PushToken[of-this-phone]';
const ROUTE = '/api/v1/auth/push-tokens';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));
// Without a project id, registration would stop before it asks for a token, and the listener would
// not subscribe.
jest.mock('@/settings/push', () => ({ PUSH_PROJECT_ID: 'project' }));
jest.mock('@/platform/push', () => ({
  push: {
    hasPermission: jest.fn(),
    requestPermission: jest.fn(),
    projectToken: jest.fn(),
    onTokenRotated: jest.fn(),
  },
}));

/**
 * The platform's push may be null by its type; the mock above is always there.
 */
const phone = jest.mocked(push as NonNullable<typeof push>);
const notes: string[] = [];
let service: LocalService;

const registered = () => service.state.devices.all.map((device) => device.pushToken);

beforeEach(async () => {
  notes.length = 0;
  for (const method of ['log', 'warn', 'error'] as const) {
    jest.spyOn(console, method).mockImplementation((...parts: unknown[]) => void notes.push(parts.join(' ')));
  }
  phone.hasPermission.mockResolvedValue(true);
  phone.requestPermission.mockResolvedValue(true);
  phone.projectToken.mockResolvedValue(TOKEN);
  service = await joinLocalService();
  // Registration runs through callWithMemberAuth, so a real sign-in has to supply the member token
  // first.
  await tokenManager.setMemberToken(asText(asRecord((await loginMember(SEEDED_MEMBER)).data)?.['token']));
});
afterEach(() => service.close());

const noted = (text: string) => notes.some((note) => note.startsWith(`[Notifications] ${text}`));

it('registers the phone of a member and removes it again, without showing the token', async () => {
  expect(await registerPushToken()).toBe(TOKEN);
  expect([registered().includes(TOKEN), noted('Push token registered')]).toEqual([true, true]);
  await removePushToken();
  expect([registered().includes(TOKEN), noted('Push token removed')]).toEqual([false, true]);
  // The token's inner part is searched for in all console output, so a token printed by any of the
  // steps above fails the test.
  expect(notes.join()).not.toContain('of-this-phone');
});

it('says so when the service refuses', async () => {
  // The fault sits on the route, so it meets the registration and the removal alike. Neither
  // throws: the refusal arrives as ok false, which gives null and no success note.
  service.faults.set(ROUTE, { status: 429, body: '' });
  expect(await registerPushToken()).toBeNull();
  await removePushToken();
  expect([noted('Push token registered'), noted('Push token removed')]).toEqual([false, false]);
  const landing = { ok: false, http: 429, rateLimited: true };
  expect(logApp).toHaveBeenCalledWith('info', '[VPN-285.push.register] land', landing);
});

it('asks for the permission only when told to', async () => {
  phone.hasPermission.mockResolvedValue(false);
  expect(await registerPushToken()).toBeNull();
  expect(phone.requestPermission).not.toHaveBeenCalled();
  expect(await registerPushToken({ requestPermission: true })).toBe(TOKEN);
});

it('follows a changed token until the backend has it, and an unchanged one only for the next sign-in', async () => {
  setupTokenRefreshListener();
  // Only the first request for a project token fails; the later ones resolve to the new token.
  const ask = jest.fn(async () => 'PushToken[next]').mockRejectedValueOnce(new Error('no network'));
  // Plays the phone's part by calling the callback that the listener handed to onTokenRotated.
  const seen = (deviceToken: string) => phone.onTokenRotated.mock.lastCall?.[1]({ deviceToken, askProjectToken: ask });
  /** Resolves once the backend has the token of this phone. */
  async function follow(deviceToken: string): Promise<void> {
    // The hash is stored only after the service took the token, so a change of this entry marks
    // the end of the work. It would wait in vain for a token that is already followed.
    const before = stored.get('push_token_followed');
    seen(deviceToken);
    await until(() => stored.get('push_token_followed') !== before);
  }
  seen('own');
  await until(() => noted('Token refresh failed'));
  await follow('own');
  // The hash of "own" is stored by now, so this one asks for nothing. The three requests are the
  // failed one, its repeat and the one for "changed".
  seen('own');
  await follow('changed');
  expect([ask.mock.calls.length, registered().includes('PushToken[next]')]).toEqual([3, true]);
  // Registering drops the stored hash, so the same "changed" token is followed once more, with a
  // fourth request.
  await registerPushToken();
  await follow('changed');
  expect(ask).toHaveBeenCalledTimes(4);
});

it('takes the road of the access token under a brand without members', async () => {
  native.box = { rc: runtimeConfig({ b: 'other' }) };
  await tokenManager.setToken('access');
  service.faults.set('/api/client/push-token', { body: { code: 0, data: null } });
  expect(await registerPushToken()).toBe(TOKEN);
  const [request] = service.requests('POST /api/client/push-token');
  expect(request?.body).toEqual({ pushToken: TOKEN, deviceId: 'Test phone', platform: 'android' });
});
