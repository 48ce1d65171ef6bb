/*
 * Tests the latency meter from outside, with a fake native ping, a fake web fetch and fake timers
 * in place of a network. A test sets how hosts answer through `pings` or `fetch`, runs passes, and
 * reads back the maps, the pinged hosts and the markers. Unless told otherwise, a host answers a
 * ping in 50 ms and web requests fail. The table at the end checks the naming of TCP errors on its
 * own.
 */
import { HttpFailure, reply, setHttpFetch, type HttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { base64Encode, utf8Encode } from '@/utils/common/codec';
import { fireMarker } from '@/utils/fire-marker';
import { createLatencyMeter, type LatencyMeter, type LatencyProbeNode, type MeasureOptions } from '.';
import { tcpRejectCodeToReason } from './tcp';

// Jest lifts these calls above the imports, so the meter is loaded with the mocks.
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const MINUTE = 60_000;
/**
 * The id is also the last part of the address, which is how `pinged` recovers it. Port 8443 makes
 * a failing node go through both https and http.
 */
const node = (id: number, change: Partial<LatencyProbeNode> = {}): LatencyProbeNode => ({
  id,
  ip: `203.0.113.${id}`,
  port: 8443,
  nodeType: 'sk6',
  config: '',
  ...change,
});

/** The distance of each host, or the error that a connection to it ends with. */
let pings: Record<string, number | object> = {};
/**
 * A ping lasts as long as the number it resolves with, so fake time and measured time agree. An
 * object is thrown after a timer of 0 ms.
 */
const tcpPing = jest.fn<Promise<unknown>, [host: string, port: number, timeoutMs: number]>(async (host) => {
  const result = pings[host] ?? 50;
  await new Promise((resolve) => setTimeout(resolve, typeof result === 'number' ? result : 0));
  if (typeof result === 'number') return result;
  throw result;
});
const fetch = jest.fn<ReturnType<HttpFetch>, Parameters<HttpFetch>>();
const dead = { code: 'TCP_PING_TIMEOUT' };

const pinged = () => tcpPing.mock.calls.map(([host]) => Number(host.split('.').pop()));
/**
 * This marker is fired once at the end of a pass, so the number of reports is the number of
 * finished passes.
 */
const reports = () => jest.mocked(fireMarker).mock.calls.filter(([tag]) => tag === 'sprint53-node-latency-failmode');
const phases = () => jest.mocked(fireMarker).mock.calls.map(([, fields]) => fields?.['phase']);

beforeEach(() => {
  jest.useFakeTimers();
  // Clears the recorded calls but keeps implementations, so `tcpPing` goes on reading `pings`.
  jest.clearAllMocks();
  pings = {};
  native.box = { tcpPing };
  // The reset also removes an answer that an earlier test gave to `fetch`, which clearing alone
  // would leave.
  fetch.mockReset().mockRejectedValue(new Error('unreachable'));
  setHttpFetch(fetch);
});
afterEach(() => jest.useRealTimers());

/** Runs one pass to its end. */
async function measure(meter: LatencyMeter, nodes: LatencyProbeNode[], options?: MeasureOptions) {
  const pass = meter.measureAll(nodes, options);
  // Long enough for the answers used here, yet short of the 8 s after which failed nodes are tried
  // again. The pass is awaited only afterwards, since it cannot end while the fake clock stands
  // still.
  await jest.advanceTimersByTimeAsync(5_000);
  await pass;
}

test('small changes and single failures are measured, but not shown', async () => {
  const meter = createLatencyMeter();
  const shownAt = async (ping: number | object) => {
    pings['203.0.113.1'] = ping;
    await measure(meter, [node(1)], { force: true });
    return [meter.getShown()[1]?.latency, meter.getRawLatencySnapshot()[1]?.latency];
  };
  expect(await shownAt(120)).toEqual([120, 120]);
  // 130 is 10 ms from the shown 120 and in the same tier, so it stays hidden; 135 is 15 ms away,
  // which is just enough.
  expect(await shownAt(130)).toEqual([120, 130]);
  expect(await shownAt(135)).toEqual([135, 135]);
  // The ping is rounded to 95, which also crosses the tier limit of 100 ms.
  expect(await shownAt(95.4)).toEqual([95, 95]);
  expect(await shownAt(dead)).toEqual([95, null]);
});

test('five nodes at a time, and the first result of each shows that it is being taken', async () => {
  const meter = createLatencyMeter();
  const nodes = [1, 2, 3, 4, 5, 6].map((id) => node(id));
  const pass = meter.measureAll(nodes);
  // Nothing has been awaited yet: the workers run synchronously up to their first ping, so node 6
  // has no entry at all.
  expect([pinged(), meter.getShown()[5], meter.getShown()[6]]).toEqual([
    [1, 2, 3, 4, 5],
    { latency: null, measuring: true },
    undefined,
  ]);
  // 50 ms for the first five nodes and 50 more for the sixth, which starts when a worker is free.
  await jest.advanceTimersByTimeAsync(100);
  await pass;
  expect(pinged()).toEqual([1, 2, 3, 4, 5, 6]);
});

test.each<[string, MeasureOptions, MeasureOptions, number]>([
  ['a list from the service counts for a minute', { source: 'fresh' }, { source: 'fresh' }, 1],
  ['unless the caller insists', { source: 'fresh' }, { force: true }, 2],
  ['a list from the store does not count', { source: 'cache' }, { source: 'fresh' }, 2],
])('%s', async (_, first, second, passes) => {
  const meter = createLatencyMeter();
  await measure(meter, [node(1), node(2)], first);
  // The reversed order must still count as the same list.
  await measure(meter, [node(2), node(1)], second);
  expect(reports()).toHaveLength(passes);
  await jest.advanceTimersByTimeAsync(MINUTE);
  await measure(meter, [node(1), node(2)], { source: 'fresh' });
  expect(reports()).toHaveLength(passes + 1);
});

test('there is nothing to measure in an empty list, nor in a stored one without addresses', async () => {
  const meter = createLatencyMeter();
  await meter.measureAll([]);
  expect(phases()).toEqual([]);
  // The skip marker stands alone, so no pass was started.
  await meter.measureAll([node(1, { ip: '' })], { source: 'cache' });
  expect(phases()).toEqual(['measure-skipped-cache-all-empty']);
});

test('of the calls during a pass the last one follows it, and none of them waits', async () => {
  const meter = createLatencyMeter();
  expect(await meter.waitForMeasurePass(6_000)).toBe(false);
  const pass = meter.measureAll([node(1)]);
  // Awaited before the clock moves, so the test would hang here if these calls waited for the
  // pass.
  await Promise.all([2, 3, 4].map((id) => meter.measureAll([node(id)], { source: 'recovered' })));
  // The ping takes 50 ms, so the first wait runs out at 10 ms and the second sees the end.
  const waits = Promise.all([meter.waitForMeasurePass(10), meter.waitForMeasurePass(6_000)]);
  await jest.advanceTimersByTimeAsync(50);
  await pass;
  // Node 4 is already pinged, because the queued pass starts before the promise of the first one
  // resolves.
  expect([await waits, pinged()]).toEqual([[false, true], [1, 4]]);
  await jest.advanceTimersByTimeAsync(50);
  expect(reports().map(([, fields]) => fields?.['ipListSource'])).toEqual(['unknown', 'recovered']);
  // Also shows that the wait of 6 s did not leave its deadline timer behind.
  expect(jest.getTimerCount()).toBe(0);
});

describe('nodes that failed', () => {
  beforeEach(() => {
    pings = { '203.0.113.1': dead, '203.0.113.2': dead };
  });

  test('are tried twice more, without the others', async () => {
    const meter = createLatencyMeter();
    void meter.measureAll([node(1), node(2), node(3)]);
    // The delay counts from the end of the pass, which node 3 holds open for 50 ms. The first
    // retry is therefore still to come when node 2 recovers, and the second retry has only node 1
    // left.
    await jest.advanceTimersByTimeAsync(8_000);
    pings['203.0.113.2'] = 20;
    await jest.advanceTimersByTimeAsync(MINUTE);
    expect(pinged()).toEqual([1, 2, 3, 1, 2, 1]);
  });

  test('do not take the place of their list as the one that was measured last', async () => {
    const meter = createLatencyMeter();
    await measure(meter, [node(1), node(3)]);
    // Both retries of node 1 are over by now. Had one of them been counted, the signature would be
    // that of node 1 alone, and the call below would measure the list again.
    await jest.advanceTimersByTimeAsync(20_000);
    await measure(meter, [node(1), node(3)]);
    expect([pinged(), phases().at(-1)]).toEqual([[1, 3, 1, 1], 'measure-throttled']);
  });

  test.each<[string, (meter: LatencyMeter, stop: () => void) => void]>([
    ['the tunnel is up', (meter) => meter.setVpnConnected(true)],
    ['the screen has gone', (_, stop) => stop()],
  ])('are left alone once %s', async (_, change) => {
    const meter = createLatencyMeter();
    const stop = meter.start();
    // Ends with a retry waiting, so the change has something to stop.
    await measure(meter, [node(1)]);
    change(meter, stop);
    await jest.advanceTimersByTimeAsync(MINUTE);
    expect(pinged()).toEqual([1]);
  });

  test('start nothing when the screen goes during their pass', async () => {
    const meter = createLatencyMeter();
    const stop = meter.start();
    void meter.measureAll([node(1)]);
    void meter.measureAll([node(3)]);
    // Node 1 still runs to its end, but its failure schedules no retry and the queued node 3 is
    // dropped.
    stop();
    await jest.advanceTimersByTimeAsync(1_000);
    expect([pinged(), jest.getTimerCount()]).toEqual([[1], 0]);
  });
});

describe('a node without a TCP time', () => {
  const record = (value: object) => base64Encode(utf8Encode(JSON.stringify(value)));
  const vless = (config: string) => node(1, { nodeType: 'vless', config });
  const redirect = new HttpFailure('redirect', 'moved');

  // The rows with a domain expect a single request, since a silent domain is not followed by the
  // address.
  test.each<[string, LatencyProbeNode, string[]]>([
    ['is asked over TLS, then plainly', node(1), ['https://203.0.113.1:8443/', 'http://203.0.113.1:8443/']],
    ['is asked plainly on other ports', node(1, { port: 80 }), ['http://203.0.113.1:80/']],
    ['may have a long address', node(1, { ip: '2001:db8::1', port: 80 }), ['http://[2001:db8::1]:80/']],
    ['is asked for by its domain', vless(record({ sni: 'a.test' })), ['https://a.test:443/']],
    ['may name the domain in a link', vless('vless://id@203.0.113.1:443?sni=b&host=a.test#x'), ['https://a.test:443/']],
    ['may have no address at all', node(1, { ip: '' }), []],
  ])('%s', async (_, probe, urls) => {
    pings[probe.ip] = dead;
    const meter = createLatencyMeter();
    // With the tunnel up no retry is scheduled, while the pass itself runs as usual.
    meter.setVpnConnected(true);
    await measure(meter, [probe]);
    expect(fetch.mock.calls.map(([url]) => url)).toEqual(urls);
    expect(meter.getShown()).toEqual({ 1: { latency: null, measuring: false } });
    // An empty address is turned down before the native call, so its reason differs from that of a
    // ping that timed out.
    const reason = probe.ip === '' ? 'skip_empty_ip' : 'tcp_timeout';
    const counts = { nullCount: 1, primaryNullReason: reason, tcpReasonCounts: { [reason]: 1 } };
    expect(reports()[0]?.[1]).toMatchObject(counts);
  });

  test.each([
    ['an error page', () => Promise.resolve(reply(502))],
    ['a redirect', () => Promise.reject(redirect)],
  ])('counts %s as an answer', async (_, answer) => {
    pings['203.0.113.1'] = dead;
    fetch.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 70)).then(answer));
    const meter = createLatencyMeter();
    await measure(meter, [node(1)]);
    // The 70 ms are those of the web answer alone, and a single call means that http was not tried
    // after https.
    expect([meter.getShown()[1]?.latency, fetch.mock.calls.length]).toEqual([70, 1]);
    expect(fetch.mock.calls[0]?.[1].signal?.aborted).toBe(true);
  });
});

// The second and third rows share a message that names two causes, and only the code decides which
// of them wins.
test.each([
  ['TCP_PING_EHOSTUNREACH', '', 'tcp_unreach'],
  ['TCP_PING_FAILED', 'connection reset, timed out', 'tcp_reset'],
  ['', 'connection reset, timed out', 'tcp_timeout'],
  ['TCP_PING_FAILED', 'odd', 'tcp_failed'],
  ['OTHER', 'odd', 'tcp_throw'],
])('the code "%s" with "%s" means %s', (code, message, reason) => {
  expect(tcpRejectCodeToReason(code, message)).toBe(reason);
});
