import { JSON_IP_URL, PLAIN_IP_URLS, TRACE_PAGE_URL } from '@/settings/public-ip';
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { facts, resetFacts } from '@/tests/platform/app-info';
import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { getExitSnapshot, resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { fetchPublicIPSnapshot, PublicIpReading, type PublicIpState } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const hostOf = (url: string) => new URL(url).host;
const BACKEND = 'api.example';
const TRACE = hostOf(TRACE_PAGE_URL);
const [PLAIN, OTHER_PLAIN] = PLAIN_IP_URLS.map(hostOf) as [string, string];

const warnings = () => jest.mocked(logApp).mock.calls.flatMap(([level, , data]) => (level === 'warn' ? [data] : []));

/** What the engine says of the tunnel, which the system may have ended. */
let status = 'connected';

beforeAll(() => {
  jest.useFakeTimers();
  provideEngine({ getStatus: async () => status } as TunnelEngine);
});
beforeEach(async () => {
  // What the test before asked has ended and is too old to be reused.
  await jest.advanceTimersByTimeAsync(60_000);
  jest.clearAllMocks();
  resetFacts();
  resetExitSnapshot();
  status = 'connected';
  native.box = { rc: { u: `https://${BACKEND}`, r: { k: '/my-ip' } } };
});
afterAll(() => jest.useRealTimers());

test('through the tunnel, the first address counts, and all others are given up', async () => {
  const seen = serveHosts({
    [TRACE]: { body: 'fl=1\nip=2001:db8::7\n', delayMs: 50 },
    [PLAIN]: { body: '<html>busy</html>' },
    [hostOf(JSON_IP_URL)]: { body: { ip: '203.0.113.9' }, delayMs: 900 },
  });
  const ip = fetchPublicIPSnapshot(true);
  await jest.advanceTimersByTimeAsync(50);
  expect(await ip).toBe('2001:db8::7');
  expect(seen.map(({ init }) => init.signal?.aborted)).toEqual([true, true, true, true]);
  expect(getExitSnapshot()?.exitIp).toBe('2001:db8::7');
  expect(warnings()).toMatchObject([{ attemptCount: 4, failureCount: 2, durationMs: 50 }]);
  expect(jest.getTimerCount()).toBe(1); // The played host's own.
});

test("past a tunnel that has ended, the phone's own address is no exit", async () => {
  const ask = () => fetchPublicIPSnapshot(true, 1_000, { forceRefresh: true });
  serveHosts({ [TRACE]: { body: 'ip=198.51.100.20' } });
  status = 'disconnected';
  expect([await ask(), getExitSnapshot()]).toEqual([null, null]);
  status = 'unknown';
  expect([await ask(), getExitSnapshot()]).toEqual(['198.51.100.20', null]);
});

test('when no service tells, one line says why each did not', async () => {
  serveHosts({
    [TRACE]: { delayMs: 10_001 },
    [PLAIN]: { status: 503, bodyDelayMs: 60_000 },
    [hostOf(JSON_IP_URL)]: { body: { ip: 'unknown' }, delayMs: 1 },
    [OTHER_PLAIN]: { delayMs: 1_000, bodyDelayMs: 5_001 },
  });
  const ip = fetchPublicIPSnapshot(true);
  await jest.advanceTimersByTimeAsync(10_000);
  expect(await ip).toBeNull();
  const failures =
    '[aws-checkip:non-OK(status=503), ipify-v6-host:invalid-ip-extracted, ' +
    'icanhazip:timeout after 5000ms, cloudflare-trace:timeout after 10000ms]';
  expect(warnings()).toMatchObject([{ failures }]);
});

test('callers share one question and, for a while, its answer, even when there was none', async () => {
  facts['apiLevel'] = 36;
  const hosts: Record<string, HostScript> = { [TRACE]: { status: 500, delayMs: 2_000 } };
  const seen = serveHosts(hosts);
  const asked = [fetchPublicIPSnapshot(true), fetchPublicIPSnapshot(true, 1, { forceRefresh: true })];
  await jest.advanceTimersByTimeAsync(0);
  hosts[TRACE] = { body: 'ip=203.0.113.9' };
  await jest.advanceTimersByTimeAsync(2_000 + 1_500);
  expect(await Promise.all([...asked, fetchPublicIPSnapshot(true)])).toEqual([null, null, null]);
  expect(seen.map(({ host }) => host)).toEqual([TRACE]);

  expect(await fetchPublicIPSnapshot(true, 1_000, { forceRefresh: true })).toBe('203.0.113.9');
  hosts[TRACE] = { body: 'ip=203.0.113.10' };
  await jest.advanceTimersByTimeAsync(1_501);
  expect(await fetchPublicIPSnapshot(true, 1_000, { maxAgeMs: 6_500 })).toBe('203.0.113.9');
  expect(await fetchPublicIPSnapshot(true)).toBe('203.0.113.10');
});

test("the end of a tunnel ends its question, and the next tunnel gets none of the old one's answers", async () => {
  const hosts: Record<string, HostScript> = { [TRACE]: { body: 'ip=203.0.113.9', delayMs: 5_000 } };
  serveHosts(hosts);
  const old = fetchPublicIPSnapshot(true);
  cancelVpnProbes();
  hosts[TRACE] = { body: 'ip=203.0.113.10' };
  expect(await Promise.all([old, fetchPublicIPSnapshot(true)])).toEqual([null, '203.0.113.10']);
  cancelVpnProbes();
  hosts[TRACE] = { body: 'ip=203.0.113.11' };
  expect(await fetchPublicIPSnapshot(true)).toBe('203.0.113.11');
});

test('without a tunnel the backend is asked first, and the next service when it does not tell', async () => {
  const hosts: Record<string, HostScript> = { [BACKEND]: { body: { code: 0, data: { ip: '198.51.100.20' } } } };
  const seen = serveHosts(hosts);
  expect(await fetchPublicIPSnapshot(false)).toBe('198.51.100.20');
  expect(seen).toHaveLength(1);
  hosts[BACKEND] = { status: 503 };
  hosts['ipinfo.io'] = { body: { ip: '198.51.100.21' } };
  expect(await fetchPublicIPSnapshot(false, 1_000, { forceRefresh: true })).toBe('198.51.100.21');
  expect(getExitSnapshot()).toBeNull();
});

describe('the address on a screen', () => {
  const states: PublicIpState[] = [];
  const last = () => states.at(-1);
  let reading: PublicIpReading;
  function follow(connected: boolean): void {
    status = connected ? 'connected' : 'disconnected';
    reading.follow(connected);
  }
  beforeEach(() => {
    reading = new PublicIpReading((state) => void states.push(state));
  });

  test('waits for a fresh tunnel to settle, and never takes the old address for the new one', async () => {
    serveHosts({ [BACKEND]: { body: { ip: '198.51.100.20' }, delayMs: 100 }, [TRACE]: { body: 'ip=203.0.113.9' } });
    follow(false);
    follow(true);
    await jest.advanceTimersByTimeAsync(4_999);
    expect(last()).toMatchObject({ ip: '--', isLoading: true });
    await jest.advanceTimersByTimeAsync(1);
    expect(last()).toEqual({ ip: '203.0.113.9', isLoading: false, error: false });
    follow(false);
    await jest.advanceTimersByTimeAsync(100);
    expect(last()?.ip).toBe('198.51.100.20');
  });

  test('is not asked for past a tunnel that the screen does not show', async () => {
    serveHosts({ [BACKEND]: { body: { ip: '198.51.100.20' } } });
    status = 'connected';
    reading.follow(false);
    await jest.advanceTimersByTimeAsync(60_000);
    expect(last()).toEqual({ ip: '--', isLoading: true, error: false });
    status = 'disconnected';
    await jest.advanceTimersByTimeAsync(3_000);
    expect(last()?.ip).toBe('198.51.100.20');
  });

  test('is not known while the tunnel has a new exit, whatever was asked of the old one', async () => {
    serveHosts({ [TRACE]: { body: 'ip=203.0.113.9', delayMs: 100 } });
    follow(true);
    await jest.advanceTimersByTimeAsync(50);
    reading.forget();
    await jest.advanceTimersByTimeAsync(10_000);
    expect(last()).toMatchObject({ isLoading: true });
    reading.refetch();
    await jest.advanceTimersByTimeAsync(100);
    expect(last()).toMatchObject({ ip: '203.0.113.9', isLoading: false });
  });

  test('is tried three times, and a screen that closed hears no more', async () => {
    const seen = serveHosts({});
    follow(true);
    await jest.advanceTimersByTimeAsync(6_000);
    expect(last()).toEqual({ ip: '--', isLoading: false, error: true });
    expect(seen).toHaveLength(3 * 4);
    reading.refetch();
    reading.stop();
    const before = states.length;
    await jest.advanceTimersByTimeAsync(60_000);
    expect(states).toHaveLength(before);
  });
});
