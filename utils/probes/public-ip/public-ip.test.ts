import { JSON_IP_URL, PLAIN_IP_URLS, TRACE_PAGE_URL } from '@/settings/public-ip';
import { serveHosts, type HostScript } from '@/tests/fixtures/hosts';
import { native } from '@/tests/platform/native-modules';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { fetchPublicIPSnapshot, PublicIpReading, type PublicIpState } from '.';

const hostOf = (url: string) => new URL(url).host;
const BACKEND = 'api.example';
const TRACE = hostOf(TRACE_PAGE_URL);
const [PLAIN, OTHER_PLAIN] = PLAIN_IP_URLS.map(hostOf) as [string, string];

beforeEach(() => {
  jest.useFakeTimers();
  native.box = { rc: { u: `https://${BACKEND}`, r: { k: '/my-ip' } } };
});
afterEach(() => jest.useRealTimers());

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
});

test('the end of the tunnel ends the question', async () => {
  serveHosts(Object.fromEntries([TRACE, PLAIN, OTHER_PLAIN].map((host): [string, HostScript] => [host, { delayMs: 5_000 }])));
  const ip = fetchPublicIPSnapshot(true);
  cancelVpnProbes();
  expect(await ip).toBeNull();
});

test('without a tunnel the backend is asked first, and the next service when it does not tell', async () => {
  const hosts: Record<string, HostScript> = { [BACKEND]: { body: { code: 0, data: { ip: '198.51.100.20' } } } };
  const seen = serveHosts(hosts);
  expect(await fetchPublicIPSnapshot(false)).toBe('198.51.100.20');
  expect(seen).toHaveLength(1);
  hosts[BACKEND] = { status: 503 };
  hosts['ipinfo.io'] = { body: { ip: '198.51.100.21' } };
  expect(await fetchPublicIPSnapshot(false)).toBe('198.51.100.21');
});

describe('the address on a screen', () => {
  const states: PublicIpState[] = [];
  const last = () => states.at(-1);
  let reading: PublicIpReading;
  beforeEach(() => {
    reading = new PublicIpReading((state) => void states.push(state));
  });

  test('waits for a fresh tunnel to settle, and never takes the old address for the new one', async () => {
    serveHosts({ [BACKEND]: { body: { ip: '198.51.100.20' }, delayMs: 100 }, [TRACE]: { body: 'ip=203.0.113.9' } });
    reading.follow(false);
    reading.follow(true);
    await jest.advanceTimersByTimeAsync(4_999);
    expect(last()).toMatchObject({ ip: '--', isLoading: true });
    await jest.advanceTimersByTimeAsync(1);
    expect(last()).toEqual({ ip: '203.0.113.9', isLoading: false, error: false });
    reading.follow(false);
    await jest.advanceTimersByTimeAsync(100);
    expect(last()?.ip).toBe('198.51.100.20');
  });

  test('is tried three times, and a screen that closed hears no more', async () => {
    const seen = serveHosts({});
    reading.follow(true);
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
