/*
 * Runs the shared `connectionManager` against a played service, with the logger and markers mocked
 * and the clock faked. The first group follows an access token from its remaining seconds to the
 * outcome, the stored pair, the listener and the marker. The rest covers the switch lock and the
 * reading of quota errors. The manager is one object for all tests, so what one test leaves in it
 * is there for the next.
 */
import { fired } from '@/tests/fixtures/fired-markers';
import { makeJwt } from '@/tests/fixtures/jwt';
import { playPlainUser, storeSignIn } from '@/tests/fixtures/plain-user';
import { REFUSALS, ROUTES } from '@/tools/service/plain';
import { tokenManager } from '@/utils/credentials/token-manager';
import { setRenewedTokenListener, tryRefreshToken } from '@/utils/token-refresh';
import { connectionManager, isQuotaExhaustedBusinessError, quotaExhaustedUserMessage } from '.';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  jest.clearAllMocks();
  jest.spyOn(console, 'log').mockImplementation();
  // A fixed start lets the seconds left of a token be compared exactly.
  jest.useFakeTimers({ now: 1_800_000_000_000 });
});
afterEach(() => jest.useRealTimers());

describe('the freshness of the access token', () => {
  const onRefreshed = jest.fn();
  const check = () => connectionManager.ensureFreshAccessToken({ reason: 'pre_reconnect' });
  const checkOnReturn = () => connectionManager.ensureFreshAccessToken({ reason: 'resume' });

  // The order matters: the token of the sign-in gets the given life, and only then is the life set
  // to an hour, so a refresh shows as 3600 s left.
  async function signInWith(secondsLeft: number) {
    const { service, plain } = await playPlainUser();
    plain.sessions.terms.lifeMs = secondsLeft * 1000;
    await storeSignIn(service);
    plain.sessions.terms.lifeMs = 3_600_000;
    connectionManager.onAccessTokenRefreshed = onRefreshed;
    return service;
  }

  // The limit lies at 300 s: 301 is kept, 300 is renewed, and so is a token that ended 5 s ago.
  it.each([
    [301, 'fresh_enough', 301, 'reconnect_with_stale'],
    [300, 'refreshed', 3600, 'refresh_then_reconnect'],
    [-5, 'refreshed', 3600, 'refresh_then_reconnect'],
  ])('with %i s left is "%s"', async (before, outcome, after, fallback_path) => {
    await signInWith(before);
    expect(await check()).toEqual({ outcome, remainingSecBefore: before, remainingSecAfter: after });
    const pair = { token: tokenManager.getTokenSync(), refreshToken: await tokenManager.getRefreshToken() };
    // The listener gets the very pair that is stored, once, and hears nothing when the token was
    // kept.
    expect(onRefreshed.mock.calls).toEqual(outcome === 'refreshed' ? [[pair]] : []);
    expect(fired('sprint54-reconnect-credential-freshness')).toMatchObject([{ jwt_remaining_sec: after, fallback_path }]);
  });

  it('keeps a token without an end, and one whose refresh is refused', async () => {
    const service = await signInWith(60);
    service.faults.set(ROUTES.refresh, REFUSALS.tokenInvalid);
    expect(await check()).toEqual({ outcome: 'refresh_failed', remainingSecBefore: 60, remainingSecAfter: 60 });
    // A token that names no end has no seconds to count, so it passes as fresh with null on both
    // sides.
    await tokenManager.setToken(makeJwt({}));
    expect(await check()).toEqual({ outcome: 'fresh_enough', remainingSecBefore: null, remainingSecAfter: null });
  });

  it.each([
    ['of its own, and takes its late pair', false, false],
    ['that it shares, and takes its late pair', true, false],
    ['that it shares, and drops its late pair after a sign-out', true, true],
  ])('waits 8 s for a refresh %s', async (_, isShared, signsOut) => {
    const service = await signInWith(60);
    // The reply takes 9 s, one more than the check waits, so the pair arrives after the answer was
    // given.
    service.faults.set(ROUTES.refresh, { after: true, delayMs: 9_000 });
    // In the last case the sign-out happens while the renewed pair is being handed on, and
    // `onRefreshed` must then stay silent.
    setRenewedTokenListener(async () => void (signsOut && (await tokenManager.clearToken())));
    // Starts the refresh before the check, which has to join it.
    if (isShared) void tryRefreshToken();
    const checked = check();
    await pass(8_000);
    expect(await checked).toMatchObject({ outcome: 'refresh_failed' });
    await pass(1_000);
    // One request in each case: the check sends no second one beside a refresh that is under way.
    // The late pair still reaches the listener unless the user signed out.
    expect([service.received(ROUTES.refresh).length, onRefreshed.mock.calls.length]).toEqual([1, signsOut ? 0 : 1]);
  });

  it('is checked once for a return to the foreground, and a pause withdraws the question', async () => {
    await tokenManager.clearToken();
    // Two returns in a row, as when the app's state changes twice; both callers get an answer.
    const checks = Promise.all([checkOnReturn(), checkOnReturn()]);
    await pass(1_000);
    expect(await checks).toMatchObject([{ outcome: 'no_token' }, { outcome: 'no_token' }]);
    await connectionManager.disconnect();
    const withdrawn = checkOnReturn();
    // No time has passed since the question, so it is still waiting when `pause` cancels it.
    connectionManager.pause();
    expect(await withdrawn).toMatchObject({ outcome: 'refresh_failed', remainingSecBefore: null });
    // A single marker for three calls: the first two shared one check, and the withdrawn one left
    // no trace.
    expect(fired('sprint54-resume-token-catchup')).toMatchObject([{ renewal_outcome: 'no_token' }]);
  });
});

// At exactly 30,000 ms the lock still holds, and one more millisecond frees it for the next
// caller. Tokens rise by one with each lock taken, so the old holder's token no longer fits and
// its release changes nothing. The refused attempts between use up no token.
test('the switch lock is taken over after 30 s, and its old holder then releases nothing', async () => {
  const acquire = () => connectionManager.tryAcquireSwitchLock('dashboard-node-switch');
  const first = acquire();
  await pass(30_000);
  expect(acquire()).toBe(0);
  // 0 is what a refused caller holds, so releasing it must not open the lock.
  connectionManager.releaseSwitchLock(0);
  expect(acquire()).toBe(0);
  await pass(1);
  const second = acquire();
  connectionManager.releaseSwitchLock(first);
  expect([second, acquire(), connectionManager.isSwitchInFlight()]).toEqual([first + 1, 0, true]);
  connectionManager.releaseSwitchLock(second);
  expect(connectionManager.isSwitchInFlight()).toBe(false);
});

const USED_UP = '流量已用完，請兌換或續費後再連線';

// A reason in the data outweighs the text: "account_missing" is no quota error, though its `msg`
// speaks of traffic. Without one, the text decides, but only for code 1. The message is chosen
// apart from that: a trimmed `msg` first, then `message`, and the fixed text where neither is of
// use, as with a blank `msg` beside a general API error.
test.each([
  [{ code: 1, data: { errorCode: 'quota_exceeded' }, msg: ' ', message: 'API 错误' }, true, USED_UP],
  [{ code: 1, data: { reason: 'GRANT_EXHAUSTED' }, msg: ' 請續費 ' }, true, '請續費'],
  [{ code: 1, message: 'Quota  exceeded' }, true, 'Quota  exceeded'],
  [{ code: 1, data: { reason: 'account_missing' }, msg: '流量不足' }, false, '流量不足'],
  [{ code: 2, msg: '流量不足' }, false, '流量不足'],
  [null, false, USED_UP],
])('%j says that the allowance is used up: %s', (error, isUsedUp, message) => {
  expect([isQuotaExhaustedBusinessError(error), quotaExhaustedUserMessage(error)]).toEqual([isUsedUp, message]);
});
