/*
 * Runs `apiFetch` against scripted hosts and checks what the member sees, what is logged and how
 * often the backend is asked. `answer` sets the replies, `call` makes the request under fake
 * timers and returns the data or the error, and `toasts`, `apiLog` and `seen` show the effects.
 * The token manager is the real one, so session changes count as they do in the app; the refresh
 * itself, the toast, the log report and the sign-out of a revoked device are mocks.
 */
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { native } from '@/tests/platform/native-modules';
import { getConnectReachabilitySnapshot, resetConnectReachabilityTracker } from '@/utils/backend/connect-reachability';
import { handleDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { tokenManager } from '@/utils/credentials/token-manager';
import { tryRefreshToken } from '@/utils/token-refresh';
import { logger } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { showToast } from '@/utils/notices/toast';
import { ApiError, apiFetch, getLastManifestSchemaVersion, type ApiRequest } from '.';

jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => undefined) }));
jest.mock('@/utils/notices/toast', () => ({ showToast: jest.fn() }));
jest.mock('@/utils/token-refresh', () => ({ tryRefreshToken: jest.fn() }));
// The other exports stay real; only the sign-out is replaced, so that its calls can be counted.
jest.mock('@/utils/credentials/device-session', () => ({
  ...jest.requireActual('@/utils/credentials/device-session'),
  handleDeviceSessionRevoked: jest.fn(async () => undefined),
}));

/**
 * The cases below expect `/login` and `/refresh` to be public, `/nodes` and `/beat` to be retried
 * and `/events` to be telemetry. `/order` is not listed and stands for an ordinary call.
 */
const ROUTES = { c: '/login', b: '/refresh', f: '/nodes', o: '/events', s: '/beat' };
const OK: HostScript = { body: { code: 0, msg: '', data: 'data' } };
/**
 * The HTTP status is left out here; the refusal sits in the envelope's code. `{ status: 401 }` is
 * the other kind.
 */
const UNAUTHORIZED: HostScript = { body: { code: 401, msg: 'expired' } };
const refresh = jest.mocked(tryRefreshToken);
const logApi = jest.spyOn(logger, 'logApi').mockResolvedValue();
jest.spyOn(logger, 'logApp').mockResolvedValue(true);

let api: HostScript[];
let seen: ReturnType<typeof serveHosts>;

/** The API's answers in their order; the last one stays. */
function answer(...scripts: HostScript[]): void {
  api = scripts;
}

beforeEach(async () => {
  jest.useFakeTimers();
  // Clears the recorded calls but keeps the implementations, so the logger spies above stay
  // silenced for every test.
  jest.clearAllMocks();
  resetConnectReachabilityTracker();
  native.box = { rc: { u: 'https://api', r: ROUTES } };
  seen = serveHosts({
    // A getter, because each reading takes the next answer: scripts A and B are served as A, B, B
    // and so on.
    get api() {
      return (api.length > 1 ? api.shift() : api[0]) ?? OK;
    },
  });
  await tokenManager.setMemberToken('token');
});

/** Calls and lets every wait of the call pass. */
async function call(path: string, options: ApiRequest = {}, data?: unknown): Promise<unknown> {
  // The error is caught before the clock moves, so a rejection during the wait is not left
  // unhandled, and tests get it as a plain value.
  const settled = apiFetch(path, data, options).catch((error: unknown) => error);
  // Covers the waits between retries, which are 1 s and 2 s for a call sent three times.
  await jest.advanceTimersByTimeAsync(60_000);
  return settled;
}
const toasts = () => jest.mocked(showToast).mock.calls.map(([message]) => message);
const apiLog = () => logApi.mock.calls.map(([{ statusCode, error }]) => [statusCode, error]);

it('sends the token and the data, and resolves to the data of the reply', async () => {
  // The spaces around the version must be trimmed, as the last expectation shows.
  answer({ ...OK, headers: { 'x-manifest-schema-version': ' 7 ' } });
  expect(await call('/order?x=1', { headers: { 'X-More': 'yes' } }, { id: 5 })).toBe('data');
  expect(seen[0]?.init).toMatchObject({ method: 'POST', body: '{"id":5}' });
  expect(seen[0]?.init.headers).toMatchObject({ Authorization: 'Bearer token', 'X-Brand': 'veltrane', 'X-More': 'yes' });
  expect(logApi.mock.calls).toMatchObject([[{ method: 'POST', url: '/order?x=1', statusCode: 200 }]]);
  expect(getLastManifestSchemaVersion()).toBe('7');
});

it('asks nothing without a token, except on the public paths', async () => {
  await tokenManager.clearMemberToken();
  expect(await call('/order')).toMatchObject({ message: '请先登录' });
  expect(seen).toHaveLength(0);
  answer(OK);
  // A path below a public one is public too, also with a query.
  expect(await call('/login/step?x')).toBe('data');
  expect(seen[0]?.init.headers).not.toHaveProperty('Authorization');
});

describe('a refused request', () => {
  // The message is blank, so the text shown has to come from the deny reason.
  const denied = { code: 1, msg: '  ', data: { denyReason: 'TIER_EXPIRED' } };

  // Each row gives the script, the fields of the error, the toasts, and the status and text of
  // each API log entry. The device limit is logged but shows no toast; the denial is logged twice,
  // the second time with the text that was shown.
  it.each<[string, HostScript, object, string[], unknown[][]]>([
    ['a business error', { body: { code: 5, msg: '' } }, { code: 5, message: 'API 错误: code 5' }, ['请求失败: code 5'], [[200, '业务错误: code 5, msg: 未知错误']]],
    ['the device limit', { body: { code: 2, msg: 'full' } }, { code: 2, message: 'full' }, [], [[200, '业务错误: code 2, msg: full']]],
    ['a denial', { status: 403, statusText: 'Forbidden', body: denied }, { httpStatus: 403, denyReason: 'TIER_EXPIRED' }, ['方案已到期，請續訂後再試'], [[403, 'HTTP 错误: 403 Forbidden'], [undefined, '方案已到期，請續訂後再試']]],
    ['another status', { status: 404, statusText: 'Not Found' }, { status: 404 }, ['请求失败: Not Found'], [[404, 'HTTP 错误: 404 Not Found']]],
    ['a reply that is no JSON', { body: '<html>' }, { name: 'SyntaxError' }, ['请求失败，请稍后重试'], [[undefined, expect.any(String)]]],
    ['a reply without an envelope', { body: {} }, { name: 'SyntaxError' }, ['请求失败，请稍后重试'], [[undefined, expect.any(String)]]],
    ['a lost connection', { fails: 'Connection reset' }, { kind: 'reset' }, ['请求失败，请稍后重试'], [[undefined, 'Connection reset']]],
  ])('tells of %s', async (_, script, error, shown, logged) => {
    answer(script);
    expect(await call('/order')).toMatchObject(error);
    expect(toasts()).toEqual(shown);
    // Read before the silent call below, which would add entries of its own.
    expect(apiLog()).toEqual(logged);
    jest.mocked(showToast).mockClear();
    await call('/order', { silent: true });
    expect(toasts()).toEqual([]);
  });

  it('shows that the backend was reached, unless the request timed out', async () => {
    // Even a 500 proves that the backend was reached.
    answer({ status: 500 });
    await call('/order');
    expect(getConnectReachabilitySnapshot().boApiReachability).not.toBe('blocked');
    // Longer than the 60 s that `call` lets pass, so the call can settle only through its own
    // time-out of 3 s.
    answer({ delayMs: 90_000 });
    expect(await call('/order', { timeout: 3_000 })).toMatchObject({ kind: 'timeout' });
    expect(toasts().at(-1)).toBe('请求超时，请稍后重试');
    expect(getConnectReachabilitySnapshot().boApiReachability).toBe('blocked');
    // The connectivity check sends its requests with HEAD, one for each public site, and must have
    // run once.
    expect(seen.filter(({ init }) => init.method === 'HEAD')).toHaveLength(3);
  });

  // The number counts requests, not retries: the 503 is capped at one retry, and the heartbeat
  // uses two.
  it.each<[string, string, HostScript, number]>([
    ['a server that fails is asked twice', '/nodes', { status: 503 }, 2],
    ['a heartbeat is sent three times', '/beat', { fails: 'reset' }, 3],
    ['a business error is final', '/login', { body: { code: 1, msg: 'wrong' } }, 1],
    ['telemetry may be lost', '/events', { fails: 'reset' }, 1],
  ])('%s', async (_, path, script, requests) => {
    answer(script);
    await call(path);
    expect(seen.filter(({ host }) => host === 'api')).toHaveLength(requests);
  });

  it('sends one log report for a run of refusals', async () => {
    const run = async (length: number) => {
      answer({ status: 404, statusText: 'Not Found' });
      for (let at = 0; at < length; at += 1) await call('/order');
    };
    // A good reply ends any run of refusals left by earlier tests, since `beforeEach` does not
    // reset that count.
    answer(OK);
    await call('/order');
    // Neither of these is a refusal, so they do not count.
    answer({ body: { code: 5, msg: '' } }, { fails: 'reset' });
    await call('/order');
    await call('/order');
    // The count is now 2 and nothing is sent. The next run brings the third refusal, which sends
    // the report, and a fourth, which adds none.
    await run(2);
    expect(reportLogs).not.toHaveBeenCalled();
    await run(2);
    expect(jest.mocked(reportLogs).mock.calls).toEqual([
      ['auto', { vpnStatus: 'consecutive_api_errors', lastError: '3 consecutive failures (HTTP 错误: 404 Not Found)' }],
    ]);
    // Success starts the count anew, so three more refusals send a second report.
    answer(OK);
    await call('/order');
    await run(3);
    expect(reportLogs).toHaveBeenCalledTimes(2);
  });
});

describe('an expired token', () => {
  // The number is how often the token is renewed. One 401 in the status and one in the envelope
  // allow two renewals on `/order`, but telemetry gets a single one for both. A string as the
  // result means the call succeeded.
  it.each<[string, string, HostScript[], number, object | string]>([
    ['is renewed once', '/order', [UNAUTHORIZED, OK], 1, 'data'],
    ['is not renewed again for the same kind of 401', '/order', [UNAUTHORIZED], 1, { code: 401 }],
    ['is renewed for each kind of 401', '/order', [{ status: 401 }, UNAUTHORIZED, OK], 2, 'data'],
    ['is renewed once for telemetry', '/events', [{ status: 401 }, UNAUTHORIZED, OK], 1, { code: 401 }],
    ['is not renewed on a public path', '/refresh', [UNAUTHORIZED], 0, { code: 401 }],
  ])('%s', async (_, path, scripts, renewals, result) => {
    refresh.mockImplementation(async () => {
      // Handing over the current epoch makes this a renewal within the same session, so the call
      // may go on. The plain `setMemberToken('next')` further down acts as a new sign-in and stops
      // it.
      await tokenManager.setMemberToken('renewed', { expectedEpoch: tokenManager.getMutationEpoch('member') });
      return 'refreshed';
    });
    answer(...scripts);
    const settled = await call(path);
    if (typeof result === 'string') expect(settled).toBe(result);
    else expect(settled).toMatchObject(result);
    expect(refresh).toHaveBeenCalledTimes(renewals);
    // The repeated request must read the token again and not reuse the one that was refused.
    if (renewals > 0) expect(seen.at(-1)?.init.headers).toMatchObject({ Authorization: 'Bearer renewed' });
  });

  // The last column is the token left afterwards: `retryable` keeps it, `invalid` and `missing`
  // remove it.
  it.each<[string, HostScript, Awaited<ReturnType<typeof tryRefreshToken>>, string | null]>([
    ['the network is at fault', UNAUTHORIZED, 'retryable', 'token'],
    ['the refresh token is refused', UNAUTHORIZED, 'invalid', null],
    ['there is no refresh token', UNAUTHORIZED, 'missing', null],
    ['there is none, after a bare 401', { status: 401, body: '' }, 'missing', null],
  ])('ends the session only when it is over: %s', async (_, refusal, outcome, left) => {
    answer(refusal);
    refresh.mockResolvedValue(outcome);
    await call('/order');
    expect(await tokenManager.getMemberToken()).toBe(left);
  });

  it.each(['refreshed', 'aborted', 'invalid'] as const)('does nothing in the name of who signed in meanwhile: %s', async (outcome) => {
    answer(UNAUTHORIZED, OK);
    refresh.mockImplementation(async () => {
      await tokenManager.setMemberToken('next');
      return outcome;
    });
    expect(await call('/order')).toMatchObject({ code: 401 });
    // One request means that the call was not repeated with the other member's token, and `next`
    // must survive even when the old refresh token is `invalid`.
    expect([seen.length, await tokenManager.getMemberToken()]).toEqual([1, 'next']);
  });

  // The error code is found inside `data` as well as at the top of the body, and the source passed
  // on tells which kind of 401 it was.
  it.each<[string, HostScript]>([
    ['api_interceptor_body_401', { body: { code: 401, msg: 'gone', data: { errorCode: 'DEVICE_SESSION_REVOKED' } } }],
    ['api_interceptor_http_401', { status: 401, body: { code: 1, msg: 'gone', errorCode: 'DEVICE_SESSION_REVOKED' } }],
  ])('of a revoked device signs it out: %s', async (source, script) => {
    answer(script);
    const error = await call('/order');
    expect(error).toBeInstanceOf(ApiError);
    expect(error).toMatchObject({ code: 401, msg: 'gone' });
    expect(jest.mocked(handleDeviceSessionRevoked).mock.calls).toEqual([[source]]);
    // A revoked session is not renewed, and neither a toast nor an API log entry is made for it.
    expect([refresh.mock.calls, toasts(), apiLog()]).toEqual([[], [], []]);
  });
});
