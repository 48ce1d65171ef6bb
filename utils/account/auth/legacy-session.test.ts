/*
 * Tests the session of a brand without members, from the restore of stored tokens to renewal,
 * sign-in, free trial and sign-out. A fake fetch answers each route from `replies` and records
 * every request in `asked`, so a test sets the answers before or between its steps. `startApp`
 * fills the storage, loads new modules with the brand's flags and lets the restore run. All timers
 * are fake, so nothing that waits for a timer goes on until a test calls `pass`.
 */
import { runtimeConfig } from '@/platform/simulated/box';
import { API_DEFAULT_TIMEOUT_MS } from '@/settings/backend';
import { makeJwt } from '@/tests/fixtures/jwt';
import { setHttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { secrets } from '@/tests/platform/secure-store';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import type * as Brand from '@/utils/brand';
import type * as Auth from '.';

const mockCloseTunnel = jest.fn(async () => undefined);
const mockMarker = jest.fn();
jest.mock('@/utils/session-end', () => ({ closeVpnForSessionEnd: mockCloseTunnel, closeLateTunnel: mockCloseTunnel }));
jest.mock('@/utils/fire-marker', () => ({ fireMarker: mockMarker }));
jest.mock('@/utils/backend/dynamic-origins', () => ({ armDynamicApiDomain: jest.fn() }));
jest.mock('@/utils/website/urls', () => ({ armWebsiteUrls: jest.fn() }));
jest.mock('@/platform/push', () => ({ push: null }));

/**
 * These parts, here with the app state, stay the same objects across the module reset, so the code
 * under test uses the storage and fetch that the tests set up.
 */
const PHONE = ['secure-store', 'key-value', 'http', 'native-modules', 'app-state']
  .map((name) => `@/platform/${name}`)
  .map((name) => [name, jest.requireActual<object>(name)] as const);
/**
 * Expiry is in seconds since 1970: 1 is long past, while 2 ** 32, or 4294967296, falls in the year
 * 2106.
 */
const EXPIRED = makeJwt({ exp: 1 });
const FRESH = makeJwt({ exp: 2 ** 32 });
/**
 * The claim is what `buildSession` reads to mark a session as anonymous.
 */
const ANONYMOUS = makeJwt({ isAnonymous: true });

type Route = keyof typeof ROUTE_KEYS;
/**
 * A reply may be a promise that a test resolves later, to hold a request open.
 */
let replies: Partial<Record<Route, Promise<Response> | Response>>;
let asked: [Route | undefined, unknown][];
let stop: () => void;

/**
 * The backend's verdict is the `code` in the body; the HTTP status stays 200. So `envelope(401)`
 * is a refusal by the backend, unlike a bare response with status 403.
 */
const envelope = (code: number, data: object | null = null, msg = '') => new Response(JSON.stringify({ code, msg, data }));
const renewed = () => envelope(0, { token: FRESH, refreshToken: 'new' });
/**
 * Even with 0 ms this runs the timers that are due and lets waiting promises go on.
 */
const pass = (ms = 0) => jest.advanceTimersByTimeAsync(ms);
const storedTokens = () => [secrets.get('auth_token'), secrets.get('refresh_token')];
/**
 * Keeps only the markers of a session's end, whose source begins with `auth_context`, as other
 * code may fire markers too.
 */
const endMarkers = () => mockMarker.mock.calls.filter(([, fields]) => /^auth_context/.test(fields?.source)).map(([, fields]) => fields);

/** Starts the app of a brand without members. */
async function startApp(stored: Record<string, string>, flags: Partial<Brand.BrandFlags> = {}) {
  Object.entries(stored).forEach(([key, value]) => secrets.set(key, value));
  jest.resetModules();
  Reflect.deleteProperty(globalThis, '__tavmoTokenManager');
  PHONE.forEach(([name, part]) => jest.doMock(name, () => part));
  const { FLAGS } = jest.requireActual<typeof Brand>('@/utils/brand');
  // The flags belong to the copy of the brand module just loaded, so they can be set only after
  // the reset. The key matches the brand `other` in the runtime config below.
  Object.assign(FLAGS, { other: flags });
  const { auth } = jest.requireActual<typeof Auth>('.');
  stop = auth.start();
  await pass();
  return auth;
}

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  secrets.clear();
  native.box = { rc: runtimeConfig({ b: 'other' }) };
  replies = {};
  asked = [];
  setHttpFetch(async (url, { body }) => {
    // Finds the route's name by its path, so the tests need not know the paths.
    const route = (Object.keys(ROUTE_KEYS) as Route[]).find((name) => apiRoutes[ROUTE_KEYS[name]] === new URL(url).pathname);
    asked.push([route, typeof body === 'string' ? JSON.parse(body) : null]);
    // Without a set reply the answer is a success with no data, which suits the push-token and
    // logout calls. The clone is needed because a body can be read only once, while one reply may
    // serve several requests.
    return ((await (route && replies[route])) ?? envelope(0)).clone();
  });
});
afterEach(() => {
  stop();
  jest.useRealTimers();
});

it('renews an expired token at the start, and uses the refresh token once', async () => {
  replies.tokenRefreshRoute = renewed();
  const auth = await startApp({ auth_token: EXPIRED, refresh_token: 'old' });
  expect(auth.getState()).toMatchObject({ session: { token: FRESH, refreshToken: 'new', isAnonymous: false }, isLoading: false });
  // A single entry in `asked` shows that the old refresh token was sent once.
  expect([asked, storedTokens()]).toEqual([[['tokenRefreshRoute', { refreshToken: 'old' }]], [FRESH, 'new']]);
});

it('shows the app while a renewal at the start takes long, and takes its late answer', async () => {
  let answer: (reply: Response) => void = () => undefined;
  // The executor runs at once, so `answer` is already the real resolver when the test calls it.
  replies.tokenRefreshRoute = new Promise((resolve) => (answer = resolve));
  const auth = await startApp({ auth_token: EXPIRED, refresh_token: 'old' });
  // Once the usual timeout has passed, the app shows with the expired token, but the request is
  // not given up: its answer still replaces the tokens.
  await pass(API_DEFAULT_TIMEOUT_MS);
  expect(auth.getState()).toMatchObject({ session: { token: EXPIRED }, isLoading: false });
  answer(renewed());
  await pass();
  expect(auth.getState().session?.token).toBe(FRESH);
});

it('keeps the session through trouble that may pass, and tries again every half minute', async () => {
  replies.tokenRefreshRoute = envelope(500);
  const auth = await startApp({ auth_token: EXPIRED, refresh_token: 'old' });
  // The start met a backend error, and the retries now meet a bare 403. Neither says that the
  // refresh token is invalid, so neither may end the session.
  replies.tokenRefreshRoute = new Response('', { status: 403 });
  // With a try every 30 seconds, these 50 cover the one at 30, which fails. The 30 after them
  // cover the one at 60, which renews the token.
  await pass(50_000);
  expect(auth.getState()).toMatchObject({ session: { token: EXPIRED }, isLoading: false });
  replies.tokenRefreshRoute = renewed();
  await pass(30_000);
  expect([auth.getState().session?.token, mockCloseTunnel.mock.calls]).toEqual([FRESH, []]);
});

it.each([
  ['a refused refresh token', { auth_token: EXPIRED, refresh_token: 'old' }, 'refresh_token_failed', 'refresh_failed'],
  ['a refused refresh token alone', { refresh_token: 'old' }, 'refresh_token_failed', 'refresh_failed'],
  ['an expired token alone', { auth_token: EXPIRED }, 'token_full_expiry', 'no_refresh_token'],
  ['a free trial that the brand does not have', { auth_token: ANONYMOUS }, 'session_cleared', 'none'],
])('ends the session once for %s', async (_, stored, trigger, renewal_outcome) => {
  // Matters only for the rows with a refresh token; the others end without asking.
  replies.tokenRefreshRoute = envelope(401);
  const auth = await startApp(stored);
  expect([auth.getState(), storedTokens()]).toMatchObject([{ session: null, isLoading: false }, [undefined, undefined]]);
  // The array must match in length too, so this also proves a single marker.
  // `had_renewal_credential` is right only if the marker is fired before the tokens are deleted.
  expect(endMarkers()).toMatchObject([{ trigger, renewal_outcome, had_renewal_credential: 'refresh_token' in stored }]);
});

it('lets no refresh that lands after a sign-out bring the session back', async () => {
  let land: (reply: Response) => void = () => undefined;
  replies.tokenRefreshRoute = new Promise((resolve) => (land = resolve));
  const auth = await startApp({ auth_token: EXPIRED, refresh_token: 'old' });
  // The clock has to move while the sign-out runs, as awaiting it alone could block on a fake
  // timer.
  await Promise.all([auth.signOut(), pass()]);
  land(renewed());
  await pass();
  expect([auth.getState().session, storedTokens()]).toEqual([null, [undefined, undefined]]);
  // The first request is the pending renewal. The logout still carries the old refresh token, so
  // it was read before the deletion.
  expect(asked.slice(1)).toEqual([['pushTokenRoute', null], ['logoutRoute', { refreshToken: 'old' }]]);
});

it('signs in by password, and tells why not', async () => {
  const auth = await startApp({});
  const signIn = async (username: string) => (await Promise.all([auth.signIn(username, 'secret'), pass()]))[0];
  await expect(signIn(' ')).rejects.toThrow('請輸入帳號與密碼');
  // The default reply succeeds but brings no token, which has its own text.
  await expect(signIn('user')).rejects.toThrow('登入失敗，未取得 token');
  // The message is empty, so the app's own text shows instead of the backend's.
  replies.passwordLoginRoute = envelope(7);
  await expect(signIn('user')).rejects.toThrow('帳號或密碼錯誤，請再試一次');
  await expect(auth.signInAnonymous()).rejects.toThrow('此品牌不支援匿名試用');
  await expect(auth.upgrade('user', 'secret')).rejects.toThrow('此品牌不支援自助建立帳號，請聯繫管理員');
  replies.passwordLoginRoute = renewed();
  await signIn(' user ');
  // The name was typed with spaces around it and is sent trimmed.
  expect(asked.at(-1)).toEqual(['passwordLoginRoute', { brand: 'other', username: 'user', password: 'secret' }]);
  expect([auth.getState().session?.token, storedTokens()]).toEqual([FRESH, [FRESH, 'new']]);
});

it('begins a free trial in the place of a refused session, and turns it into an account', async () => {
  replies = {
    tokenRefreshRoute: envelope(401),
    anonymousLoginRoute: envelope(0, { token: ANONYMOUS }),
    accountUpgradeRoute: renewed(),
  };
  // The refused token ends the old session, and the trial then begins without any action of the
  // user. Its reply has no `user`, so the session counts as anonymous.
  const auth = await startApp({ refresh_token: 'old' }, { enableFreeTrial: true, enableAnonymousUpgrade: true });
  expect(auth.getState()).toMatchObject({ session: { token: ANONYMOUS, isAnonymous: true }, isLoading: false });
  await Promise.all([auth.upgrade('user', 'secret'), pass()]);
  expect(auth.getState().session).toMatchObject({ token: FRESH, isAnonymous: false });
});
