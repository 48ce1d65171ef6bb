import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { setHttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { createVpnProbeAbortController, getVpnProbeScope } from '@/utils/probes/scope';
import { readARecords, timedRequest } from './index';

const URL = 'https://a.test/';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test.each<[string, HostScript, number | null, object]>([
  ['a 503', { status: 503, body: '7', delayMs: 30, bodyDelayMs: 20 }, null, { value: 7, headMs: 30, elapsedMs: 50 }],
  ['a late head', { delayMs: 101 }, null, { kind: 'timeout', timedOut: true, phase: 'head', elapsedMs: 100 }],
  ['a late body', { delayMs: 60, bodyDelayMs: 60 }, null, { timedOut: true, phase: 'body', head: { status: 200 } }],
  ['the same under its own time', { body: '7', delayMs: 60, bodyDelayMs: 60 }, 70, { value: 7, elapsedMs: 120 }],
  ['and later than that', { delayMs: 10, bodyDelayMs: 60 }, 50, { message: 'timeout after 50ms', elapsedMs: 60 }],
  ["the transport's own time-out", { fails: 'timeout' }, null, { kind: 'timeout', timedOut: false }],
  ['a reset', { fails: 'Connection reset' }, null, { kind: 'reset', message: 'Connection reset', head: null }],
  ['JSON that is none', { body: '<html>' }, null, { kind: 'unreadable', phase: 'body' }],
])('%s', async (_, script, bodyMs, expected) => {
  serveHosts({ 'a.test': script });
  const outcome = timedRequest(URL, { timeoutMs: 100 }, (reply, timer) => {
    if (bodyMs) timer.restart(bodyMs);
    return reply.json();
  });
  await jest.advanceTimersByTimeAsync(200);
  expect(await outcome).toMatchObject(expected);
});

test('a body that nobody reads is aborted, and no timer stays', async () => {
  const seen = serveHosts({ 'a.test': {} });
  expect(await timedRequest(URL, { timeoutMs: 100 }, ({ status }) => status)).toMatchObject({ value: 200 });
  expect([seen[0]?.init.signal?.aborted, jest.getTimerCount()]).toEqual([true, 0]);
});

test("the caller's abort ends it though the transport hangs on, and afterwards nothing is sent", async () => {
  const fetch = jest.fn(() => new Promise<never>(() => undefined));
  setHttpFetch(fetch);
  const caller = new AbortController();
  const send = () => timedRequest(URL, { timeoutMs: 100, signal: caller.signal }, () => null);
  const first = send();
  caller.abort();
  expect([await first, await send()]).toMatchObject([{ kind: 'aborted', timedOut: false }, { kind: 'aborted' }]);
  expect([fetch.mock.calls.length, jest.getTimerCount()]).toEqual([1, 0]);
});

test.each([
  ['has ended', { isRunning: false }],
  ['is on its way up', { isRunning: true, isConnected: false }],
])('a burst that is meant for a tunnel which %s asks once, and is not sent past it', async (_, alive) => {
  const seen = serveHosts({ 'a.test': {} });
  const send = (signal?: AbortSignal) => timedRequest(URL, { timeoutMs: 100, signal }, ({ status }) => status);
  const scope = getVpnProbeScope();
  const burst = () => Promise.all([send(scope.signal), send(createVpnProbeAbortController(scope).controller.signal)]);
  const getNativeVpnAliveState = jest.fn(async () => alive);
  native.box = { getNativeVpnAliveState };
  expect(await burst()).toMatchObject([{ kind: 'aborted' }, { kind: 'aborted' }]);
  expect([seen.length, getNativeVpnAliveState.mock.calls.length]).toEqual([0, 1]);
  await send();
  native.box = {};
  await burst();
  expect(seen).toHaveLength(3);
});

test.each<[unknown, string[]]>([
  [
    { Answer: [{ type: 5, data: 'b.test.' }, null, { type: 1, data: '' }, { type: 1, data: '192.0.2.1' }] },
    ['192.0.2.1'],
  ],
  [{ Answer: 'none' }, []],
  [null, []],
])('the addresses in %j', (answer, addresses) => expect(readARecords(answer)).toEqual(addresses));
