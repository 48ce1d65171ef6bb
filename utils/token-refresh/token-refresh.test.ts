/*
 * Drives tryRefreshToken against a faked HTTP fetch, secure store and native box, and checks the
 * outcome, the tokens left behind and the events logged. Before each test the lane's group sets
 * native.box and stores an old pair of tokens. The fetch mock then plays the backend, and in some
 * tests a sign-in or sign-out happens in the middle of the call, after which the reply must change
 * nothing. The cooldown and its re-fetch count are module state that outlasts a test, so the
 * member group resets the count.
 */
import { makeJwt } from '@/tests/fixtures/jwt';
import { HttpFailure, reply, setHttpFetch, type HttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { secrets } from '@/tests/platform/secure-store';
import { tokenManager } from '@/utils/credentials/token-manager';
import { getFireMarkerCount } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import {
  resetMemberRenewalAutoRefetchCount,
  setMemberRenewalCooldownExpiredHandler,
  setRenewedTokenListener,
  tryRefreshToken,
  withRefreshInFlightCoordination,
} from '.';

jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: jest.fn() }));
// Only logApp is replaced; the tests read the logged events back from its recorded calls.
jest.mock('@/utils/logger', () => ({ ...jest.requireActual('@/utils/logger'), logApp: jest.fn() }));

const fetch = jest.fn<ReturnType<HttpFetch>, Parameters<HttpFetch>>();
const logged = (wanted: string) =>
  jest.mocked(logApp).mock.calls.flatMap(([, message, data]) => (message === wanted ? [data] : []));
/**
 * The count runs on across tests, so compare it before and after a call.
 */
const logoutMarkers = () => getFireMarkerCount('sprint55-auth-logout-lifecycle');

const fresh = { token: makeJwt({ isAnonymous: false }), refreshToken: 'fresh' };
const renewed = reply(200, { code: 0, msg: 'ok', data: fresh });
const revoked = { code: 401, msg: 'no', data: { errorCode: 'DEVICE_SESSION_REVOKED' } };

beforeEach(() => {
  jest.spyOn(console, 'log').mockImplementation();
  jest.mocked(logApp).mockClear();
  fetch.mockReset();
  setHttpFetch(fetch);
  secrets.clear();
});

describe('on the member lane', () => {
  const handler = jest.fn();

  beforeEach(async () => {
    // Date is faked with the timers, so the cooldown's end and its timeout move together. Work
    // queued through queueMicrotask or nextTick still runs without advancing the clock.
    jest.useFakeTimers({ doNotFake: ['queueMicrotask', 'nextTick'] });
    native.box = { rc: { u: 'https://api.test' } };
    await tokenManager.setMemberToken('old');
    await tokenManager.setMemberRefreshToken('old');
    resetMemberRenewalAutoRefetchCount();
    handler.mockClear();
    setMemberRenewalCooldownExpiredHandler(handler);
  });
  afterEach(() => jest.useRealTimers());

  // A 403 is a refusal only with a numeric code, so the HTML page is retryable, while a 401 needs
  // no readable body. A token without its refresh token is no pair and stores nothing as
  // refreshed.
  it.each([
    [reply(200, { code: 403, msg: 'no' }), 'invalid'],
    [reply(401, revoked), 'invalid'],
    [reply(403, { code: 1, msg: 'no' }), 'invalid'],
    [reply(403, '<html>'), 'retryable'],
    [reply(401, '<html>'), 'invalid'],
    [reply(500, { code: 500, msg: 'no' }), 'retryable'],
    [reply(200, { code: 0, msg: 'ok', data: { token: 'half' } }), 'retryable'],
    [renewed, 'refreshed'],
  ])('reads the reply %#', async (answer, outcome) => {
    fetch.mockResolvedValue(answer);
    expect(await tryRefreshToken()).toBe(outcome);
  });

  it('waits 15 s, and stores the tokens that come later: the backend takes the old ones no more', async () => {
    // The reply comes at 20 s unless the signal aborts first. Aborting the request at the 15 s
    // limit would reject here and lose the new pair.
    fetch.mockImplementation((_, { signal }) => {
      const late = new Promise<typeof renewed>((resolve) => setTimeout(() => resolve(renewed), 20_000));
      const cut = new Promise<never>((_, reject) => signal?.addEventListener('abort', () => reject(new Error('cut off'))));
      return Promise.race([late, cut]);
    });
    const outcome = tryRefreshToken();
    await jest.advanceTimersByTimeAsync(15_000);
    expect(await outcome).toBe('retryable');
    // 15 s and 5 s reach the reply at 20 s, long after the caller got its outcome.
    await jest.advanceTimersByTimeAsync(5_000);
    expect([secrets.get('member_token'), secrets.get('member_refresh_token')]).toEqual([fresh.token, 'fresh']);
  });

  it.each([revoked, { code: 429 }, { code: 403 }])('ignores %j after a new sign-in', async (body) => {
    fetch.mockImplementation(async () => {
      // The sign-in lands while the request is under way, so the reply belongs to an epoch that
      // has passed.
      await tokenManager.setMemberToken('signed-in');
      return reply(body.code, body);
    });
    expect(await tryRefreshToken()).toBe('aborted');
    expect(await tokenManager.getMemberToken()).toBe('signed-in');
    // The old reply must leave nothing behind: neither a cooldown from the 429 nor a lost refresh
    // token may stop the new session's refresh.
    fetch.mockResolvedValue(renewed);
    expect(await tryRefreshToken()).toBe('refreshed');
  });

  it('sends nothing when a sign-in comes while the old refresh token is read', async () => {
    const outcome = tryRefreshToken();
    // No await comes between the two calls, so the refresh has begun but cannot have passed its
    // first await.
    void tokenManager.setMemberToken('signed-in');
    expect(await outcome).toBe('aborted');
    expect(fetch).not.toHaveBeenCalled();
  });

  // The columns are the header, the pause in seconds, its source and the logged request. 5000 is
  // cut to the cap of 900 but logged as asked; 0 is no valid pause and gives the default 90,
  // logged as -1.
  it.each([
    ['120', 120, 'retry_after', 120],
    ['5000', 900, 'retry_after', 5000],
    ['0', 90, 'default', -1],
    ['', 90, 'default', -1],
  ])('pauses after a 429 with retry-after "%s"', async (header, seconds, source, asked) => {
    fetch.mockResolvedValue(reply(429, { code: 429 }, { 'retry-after': header }));
    // The second call meets the cooldown and sends nothing, which makes one fetch and a
    // caller_count of 1.
    expect([await tryRefreshToken(), await tryRefreshToken()]).toEqual(['retryable', 'retryable']);
    expect(fetch).toHaveBeenCalledTimes(1);
    expect(logged('[VPN609] renewal_throttled')).toEqual([
      expect.objectContaining({
        renewal_retry_after_sec: asked,
        renewal_cooldown_sec: seconds,
        renewal_cooldown_source: source,
      }),
    ]);
    await jest.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(logged('[VPN609] renewal_cooldown_expired')).toEqual([]);
    // The first millisecond ends the pause, and the other 30,000 cover the longest jitter before
    // the handler runs.
    await jest.advanceTimersByTimeAsync(30_001);
    expect(logged('[VPN609] renewal_cooldown_expired')).toEqual([expect.objectContaining({ caller_count: 1 })]);
    expect(handler.mock.calls).toEqual([[{ seq: 1 }]]);
  });

  it('asks for the node catalogue three times at most in one session', async () => {
    fetch.mockImplementation(async () => reply(429, { code: 429 }));
    for (let round = 0; round < 4; round += 1) {
      await tryRefreshToken();
      // Covers the default pause of 90 s and a jitter of up to 30 s, so each round is over before
      // the next.
      await jest.advanceTimersByTimeAsync(120_001);
    }
    expect(handler.mock.calls).toEqual([[{ seq: 1 }], [{ seq: 2 }], [{ seq: 3 }]]);
    // With no sign-in between rounds the count stays with one epoch; the fourth expiry finds it at
    // 3 and is logged without a re-fetch.
    expect(logged('[VPN609] renewal_cooldown_expired').at(-1)).toMatchObject({ auto_refetch_capped: true });
  });

  it('ends the pause with the session', async () => {
    fetch.mockResolvedValueOnce(reply(429, { code: 429 })).mockResolvedValue(renewed);
    await tryRefreshToken();
    // A new epoch makes the cooldown void, so the next call goes out at once and the old pause
    // asks for no re-fetch.
    await tokenManager.setMemberToken('signed-in');
    expect(await tryRefreshToken()).toBe('refreshed');
    await jest.advanceTimersByTimeAsync(120_001);
    expect(handler).not.toHaveBeenCalled();
  });
});

describe('on the legacy lane', () => {
  const listener = jest.fn().mockResolvedValue(undefined);

  beforeEach(async () => {
    native.box = { rc: { u: 'https://api.test', b: 'other', r: { b: '/refresh' } } };
    await tokenManager.setToken('old');
    await tokenManager.setRefreshToken('old');
    listener.mockClear();
    setRenewedTokenListener(listener);
  });

  it('shares one request and hands the new refresh token on', async () => {
    fetch.mockResolvedValue(renewed);
    expect(await Promise.all([tryRefreshToken(), tryRefreshToken()])).toEqual(['refreshed', 'refreshed']);
    expect(fetch.mock.calls.map(([url, { method, body }]) => [url, method, body])).toEqual([
      ['https://api.test/refresh', 'POST', '{"refreshToken":"old"}'],
    ]);
    expect([tokenManager.getTokenSync(), await tokenManager.getRefreshToken()]).toEqual([fresh.token, 'fresh']);
    expect(listener.mock.calls).toEqual([['fresh', false]]);
    // Counts those who joined the request, not its starter: two callers give 1.
    expect(logged('[RefreshCoordinator] refresh 完成')).toEqual([expect.objectContaining({ sharedByN: 1 })]);
  });

  // The last column is the number of logout markers added. A refused token adds one; a revoked
  // device is invalid too but adds none.
  it.each([
    [reply(403, { code: 403 }), 'invalid', 1],
    [reply(502, '<html>'), 'retryable', 0],
    [reply(403, '<html>'), 'retryable', 0],
    [reply(401, '<html>'), 'invalid', 1],
    [reply(200, { code: 401 }), 'invalid', 1],
    [reply(200, revoked), 'invalid', 0],
    [reply(200, { code: 0, data: {} }), 'retryable', 0],
  ])('reads the reply %#', async (answer, outcome, markers) => {
    const before = logoutMarkers();
    fetch.mockResolvedValue(answer);
    expect(await tryRefreshToken()).toBe(outcome);
    expect(logoutMarkers() - before).toBe(markers);
  });

  it.each([renewed, reply(403, revoked)])('leaves a sign-out during the refresh alone, whatever the reply %#', async (answer) => {
    fetch.mockImplementation(async () => {
      await tokenManager.clearToken();
      return answer;
    });
    expect(await tryRefreshToken()).toBe('aborted');
    // An empty store shows that the renewed pair was not written back after the sign-out.
    expect(secrets.size).toBe(0);
  });

  it('sends nothing when a sign-in comes while the old refresh token is read', async () => {
    // Signs in during the read itself, so the epoch taken before it no longer holds when the old
    // token is returned.
    jest.spyOn(tokenManager, 'getRefreshToken').mockImplementationOnce(async () => {
      await tokenManager.setToken('signed-in');
      return 'old';
    });
    expect(await tryRefreshToken()).toBe('aborted');
    expect(fetch).not.toHaveBeenCalled();
  });

  it('survives failures, its own and those it shares', async () => {
    fetch.mockRejectedValue(new HttpFailure('network', 'no reply'));
    expect(await tryRefreshToken()).toBe('retryable');
    // Takes the in-flight place with a refresh that fails. The call below joins it, and must turn
    // the shared rejection into an outcome while the starter still sees the error.
    const other = withRefreshInFlightCoordination('token_renewal', () => Promise.reject(new Error('broken')));
    const shared = tryRefreshToken();
    await expect(other).rejects.toThrow('broken');
    expect(await shared).toBe('retryable');
    await tokenManager.setRefreshToken(null);
    // The fetch mock still rejects, so a request sent without a token would give retryable
    // instead.
    expect(await tryRefreshToken()).toBe('missing');
  });
});
