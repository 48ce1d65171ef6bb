/*
 * Plays the backend and the clock around a TokenRenewalManager, and checks when it asks for a new
 * pair and what its callbacks hear. Every test gets a fresh user and manager, then moves the faked
 * time to the moment at which a timer or a reply falls due. Requests are counted at the backend
 * and outcomes at two shared mocks, so both a request too many and an outcome told twice show up.
 */
import { playPlainUser, storeSignIn } from '@/tests/fixtures/plain-user';
import { changeAppState } from '@/tests/platform/app-state';
import { startPhoneTimers } from '@/tests/platform/timers';
import { success } from '@/tools/service/exchange';
import type { Fault } from '@/tools/service/faults';
import { declined, REFUSALS, ROUTES } from '@/tools/service/plain';
import { connectionManager } from '@/utils/connection-manager';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';
import { TokenRenewalManager } from './token-renewal';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: jest.fn() }));

const MINUTE = 60_000;
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const endIn = (ms: number) => (Date.now() + ms) / 1000;
const [onTokenRenewed, onTokenExpired] = [jest.fn(), jest.fn()];
const told = () => ({ renewed: onTokenRenewed.mock.calls.length, expired: onTokenExpired.mock.calls.length });

let timers: ReturnType<typeof startPhoneTimers>;
let world: Awaited<ReturnType<typeof playPlainUser>>;
let renewal: TokenRenewalManager;

const asked = () => world.service.received(ROUTES.refresh).length;

/** The backend has done its part, and its reply is 2 s away. */
async function beginSlowRenewal(fault: Fault = {}): Promise<void> {
  world.service.faults.set(ROUTES.refresh, { after: true, delayMs: 2_000, times: 1, ...fault });
  // An end of now, less the buffer, lies in the past, so the shortest delay of 10 s applies, and
  // the pass below stops just as the request goes out.
  renewal.start(endIn(0));
  await pass(10_000);
}

beforeEach(async () => {
  jest.clearAllMocks();
  changeAppState('active');
  timers = startPhoneTimers({ now: 1_800_000_000_000 });
  world = await playPlainUser();
  renewal = new TokenRenewalManager();
  renewal.setCallbacks({ onTokenRenewed, onTokenExpired });
});

afterEach(() => {
  renewal.stop();
  jest.useRealTimers();
});

// The first row is 30 - 5 = 25 minutes, the second falls back on the minimum, and the third
// exceeds the 2,147,483,647 ms that one setTimeout can hold, so a plain timer would fire far too
// early.
it.each([
  [30 * MINUTE, 25 * MINUTE],
  [-MINUTE, 10_000],
  [30 * 24 * 60 * MINUTE, 30 * 24 * 60 * MINUTE - 5 * MINUTE],
])('renews a token with %i ms left after %i ms, and then its successor', async (lifeMs, delayMs) => {
  // This arms a timer for 10 s, which the second start must replace, or the first row would see a
  // request too soon.
  renewal.start(endIn(MINUTE));
  renewal.start(endIn(lifeMs));
  await pass(delayMs - 1);
  expect(asked()).toBe(0);
  await pass(1);
  const pair = { token: tokenManager.getTokenSync(), refreshToken: world.plain.sessions.all()[0]?.refreshToken };
  expect(onTokenRenewed.mock.calls).toEqual([[pair]]);
  changeAppState('active');
  await pass(55 * MINUTE - 1);
  expect(asked()).toBe(1);
  await pass(1);
  expect(told()).toEqual({ renewed: 2, expired: 0 });
});

it.each<[string, Fault]>([
  ['a server error', declined('down', null, 500)],
  ['half a pair', success({ token: 'half' })],
  ['no network', { transport: 'refused' }],
])('tries again every 30 s after %s', async (_, fault) => {
  const mend = world.service.faults.set(ROUTES.refresh, fault);
  renewal.start(endIn(0));
  // Tries fall at 10, 40 and 70 s; the first two fail, and the fault is lifted 1 ms before the
  // third.
  await pass(69_999);
  mend();
  expect(told()).toEqual({ renewed: 0, expired: 0 });
  await pass(1);
  expect(told()).toEqual({ renewed: 1, expired: 0 });
});

it.each<[string, () => unknown]>([
  ['refused', () => world.plain.sessions.end(() => true)],
  ['refused in the envelope', () => world.service.faults.set(ROUTES.refresh, declined('no', null, 403))],
  ['missing', () => tokenManager.clearRefreshToken()],
])('tells once of a refresh token that is %s', async (_, spoil) => {
  await spoil();
  renewal.start(endIn(0));
  await pass(10 * MINUTE);
  // Ten minutes leave room for many retries, so an empty timer list shows that none was armed.
  expect([told(), timers.left()]).toEqual([{ renewed: 0, expired: 1 }, []]);
});

it('spends the refresh token once for a renewal, a 401 and a ticket at the same moment', async () => {
  // The stored token gets a life of one minute, so that it is close to its end when the others
  // ask; the terms then go back to an hour for the renewed one.
  world.plain.sessions.terms.lifeMs = MINUTE;
  await storeSignIn(world.service);
  world.plain.sessions.terms.lifeMs = 60 * MINUTE;
  await beginSlowRenewal();
  const others = Promise.all([tryRefreshToken(), connectionManager.ensureFreshAccessToken({ reason: 'pre_reconnect' })]);
  await pass(2_000);
  expect(await others).toMatchObject(['refreshed', { outcome: 'refreshed' }]);
  expect([asked(), told()]).toEqual([1, { renewed: 1, expired: 0 }]);
});

describe('a request on its way', () => {
  it.each<[string, () => void]>([
    ['a pause', () => renewal.pause()],
    ['a new start', () => renewal.start(endIn(0))],
  ])('keeps its pair through %s', async (_, interrupt) => {
    await beginSlowRenewal();
    interrupt();
    await pass(MINUTE);
    expect(await tokenManager.getRefreshToken()).toBe(world.plain.sessions.all()[0]?.refreshToken);
    expect([asked(), told()]).toEqual([1, { renewed: 1, expired: 0 }]);
  });

  // Without the pause, the first would call onTokenExpired and the second would arm a retry.
  it.each([REFUSALS.tokenInvalid, declined('down', null, 500)])('leaves its failure to whoever paused it %#', async (fault) => {
    await beginSlowRenewal(fault);
    renewal.pause();
    await pass(2_000);
    expect([told(), timers.left()]).toEqual([{ renewed: 0, expired: 0 }, []]);
  });

  it('is tried again when it outlasts the timer of a new start', async () => {
    // With the clock at 10 s, the reply is due at 22 s and the new start's timer at 20 s. That
    // timer finds the attempt and makes its failure count again, so the retry comes at 52 s, which
    // is 10 + 42.
    await beginSlowRenewal({ ...declined('down', null, 500), after: false, delayMs: 12_000 });
    renewal.start(endIn(0));
    await pass(42_000);
    expect([asked(), told()]).toEqual([2, { renewed: 1, expired: 0 }]);
  });

  it('is aborted by a stop', async () => {
    await beginSlowRenewal();
    renewal.stop();
    await pass(MINUTE);
    expect([world.service.aborted(ROUTES.refresh).length, tokenManager.getTokenSync()]).toEqual([1, world.token]);
    expect([told(), timers.left()]).toEqual([{ renewed: 0, expired: 0 }, []]);
  });

  it('leaves a new sign-in alone', async () => {
    await beginSlowRenewal();
    // Storing another sign-in moves the epoch, so the late reply is neither reported nor followed
    // by a timer.
    const next = await storeSignIn(world.service, 'daily');
    await pass(MINUTE);
    expect([tokenManager.getTokenSync(), told(), timers.left()]).toEqual([next.token, { renewed: 0, expired: 0 }, []]);
  });
});
