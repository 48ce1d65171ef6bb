/*
 * Runs the video probes against a played service on a fake clock, so that long waits cost no real
 * time and can be checked to the millisecond. `service.faults` decides how a host or path behaves,
 * and the checks read the returned rows, the fired markers and the requests that were received or
 * aborted. The edge history behind the delivery probe lives as long as its module, so the clock is
 * moved on between tests to let old attempts fall out of its window.
 */
import { runtimeConfig } from '@/platform/simulated/box';
import { VIDEO_CDN_DOMAIN, VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { SPEED_TEST_HOST } from '@/settings/speed-test';
import { fired } from '@/tests/fixtures/fired-markers';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { contents } from '@/tests/platform/files';
import { native } from '@/tests/platform/native-modules';
import { success } from '@/tools/service/exchange';
import type { Fault } from '@/tools/service/faults';
import { fireMarker, getFireMarkerCount } from '@/utils/fire-marker';
import { logger } from '@/utils/logger';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import {
  probeAxisAVideoplaybackPool,
  probeAxisBTunnelThroughput,
  probeInnerTubePlayer,
  probeVideoSegmentReachability,
} from '.';

// Markers still go through the real function, because the last test looks for them in the written
// log; the mock only records the calls as well. The counter has no behaviour until `beforeEach`
// gives it one.
jest.mock('@/utils/fire-marker', () => {
  const real = jest.requireActual<{ fireMarker: typeof fireMarker }>('@/utils/fire-marker');
  return { ...real, fireMarker: jest.fn(real.fireMarker), getFireMarkerCount: jest.fn() };
});

const NODE = { nodeId: 7, protocol: 'sk6' };
const CDN = `*.${VIDEO_CDN_DOMAIN}`;
const POOL = '/api/client/probe-signed-urls';
/**
 * Holds just the two calls that delivery makes. Delivery swallows whatever the engine throws, so a
 * further call without a stub here would go unnoticed.
 */
const engine = { fireActivePoolStateSnapshot: jest.fn(), recordAxisASignedVideoOk: jest.fn() };

let service: PlayedService;

/** Lets time pass until the work ends, and tells how much that was. */
async function timed<Value>(work: Promise<Value>): Promise<[Value, number]> {
  const startedAt = Date.now();
  // The end is stamped when the work settles, not when the last timer has run, so timers that
  // outlast the work do not add to the figure.
  const ended = work.then((value): [Value, number] => [value, Date.now() - startedAt]);
  await jest.runAllTimersAsync();
  return ended;
}

const probeDelivery = async () => (await timed(probeAxisAVideoplaybackPool(NODE)))[0];

/** As a run starts them. */
const probeAll = () =>
  Promise.all([
    probeAxisAVideoplaybackPool(NODE),
    probeAxisBTunnelThroughput(NODE),
    probeInnerTubePlayer(),
    probeVideoSegmentReachability(),
  ]);

/**
 * Makes one URL the whole pool, with ten minutes left on the fake clock. A pool that was already
 * fetched is used again, so a test that has one must let it run out first.
 */
function publish(url: string): void {
  const urls = [{ url, expires_at: new Date(Date.now() + 600_000).toISOString() }];
  service.faults.set(POOL, success({ urls, pool_size: 1 }));
}

beforeAll(() => {
  jest.useFakeTimers();
  native.box = { rc: runtimeConfig({}) };
  provideEngine(engine as Partial<TunnelEngine> as TunnelEngine);
});
beforeEach(async () => {
  // Outlives the pool and the attempts that the last test left.
  jest.advanceTimersByTime(300_000);
  service = playService();
  await timed(signIn());
  // Has to follow the sign-in, whose calls would otherwise be counted. It forgets recorded calls
  // but keeps implementations, so `fireMarker` still calls through.
  jest.clearAllMocks();
  // Each test is the first run of its process.
  jest.mocked(getFireMarkerCount).mockImplementation((tag) => fired(tag).length);
});
afterAll(() => jest.useRealTimers());

test('the first run waits for a throughput sample and a later one does not; each tries another edge', async () => {
  const [[first], firstMs] = await timed(probeAll());
  const [second, secondMs] = await timed(probeAxisAVideoplaybackPool(NODE));

  // The played hosts answer without delay, so the 5000 ms are the gate's wait alone.
  expect([firstMs, secondMs]).toEqual([5000, 0]);
  expect(fired('sprint32-data-plane-gate-decision')).toMatchObject([
    { attempt_index: 2, data_plane_ready_at_ms: 5000 },
  ]);
  const refused = { urlSource: 'synthetic', failmode: 'forbidden_unsigned_probe_artifact' };
  expect(first).toMatchObject([
    ...VIDEO_EDGE_HOSTS.map((host) => ({ host, ...refused })),
    { urlSource: 'bo_published', segmentReachable: true, signedUrlAgeSeconds: expect.any(Number) },
  ]);
  expect(second[3]?.host).not.toBe(first[3]?.host);
  // Two runs have fired by now; the slice keeps the three phases of the first. A "progress" among
  // them means that at least 32,000 bytes came.
  const ofSignedUrl = fired('sprint32-playback-outcome').filter((fields) => fields?.['host_class'] === 'signed_host');
  expect(ofSignedUrl.slice(0, 3).map((fields) => fields?.['phase'])).toEqual(['start', 'progress', 'end']);
  expect(engine.fireActivePoolStateSnapshot).toHaveBeenCalledWith('video_probe', { selected_node_id: 7 });
  expect(engine.recordAxisASignedVideoOk).toHaveBeenCalledTimes(2);
  // One GET for two runs: the second run took its URL from the pool that the first had fetched.
  // Matching against an array also checks its length, so a second marker would fail here.
  expect(fired('sprint32-v1-pool-endpoint-latency-fail-rate')).toMatchObject([{ total_gets: 1, success_count: 1 }]);
});

test('without a pool the first edge is asked again, and a pool URL without a signature is not asked', async () => {
  service.faults.set(POOL, { status: 404 });
  expect((await probeDelivery())[3]).toMatchObject({ host: VIDEO_EDGE_HOSTS[0], urlSource: 'unsigned_fallback' });
  // No throughput probe runs beside this one, so the gate gives up without a sample, and its
  // outcome text stands where `true` would.
  expect(fired('sprint32-playback-outcome')[0]).toMatchObject({ data_plane_ready: 'unknown_after_15s' });

  // The parameter `lsig` must not pass for a signature: the check wants `?` or `&` directly before
  // `sig`.
  publish('https://unsigned.test/videoplayback?lsig=1');
  expect((await probeDelivery())[3]).toMatchObject({ urlSource: 'invalid', failmode: 'cdn_reach_fail', exitCode: 0 });
  expect(fired('sprint31-real-videoplayback-outcome').at(-1)).toMatchObject({ url_source: 'invalid' });
  expect(service.received('unsigned.test')).toEqual([]);
});

test('three failed edges exhaust the pool; a probe that went with its tunnel does not count', async () => {
  service.faults.set(CDN, { status: 403 });
  // Laid over the 403 and used up by one signed request. The unsigned URLs carry no `sig`, so they
  // are refused at once, and the stalled request is the one under way when the tunnel goes at 11
  // s.
  service.faults.set(CDN, { transport: 'stall', when: ({ query }) => query.has('sig'), times: 1 });
  setTimeout(cancelVpnProbes, 11_000);
  expect((await probeDelivery())[3]).toMatchObject({ failmode: 'timeout_connect', exitCode: 28 });
  await probeDelivery();
  await probeDelivery();
  // Three signed probes have ended by now, but the first was aborted and left no note. Had it
  // counted, the marker would have fired already.
  expect(fired('sprint37-v1-pool-exhausted')).toEqual([]);
  await probeDelivery();
  expect(fired('sprint37-v1-pool-exhausted')).toMatchObject([{ nameplate_failed_set: ['rr1', 'rr2', 'rr3'], ...NODE }]);
  expect(engine.recordAxisASignedVideoOk).not.toHaveBeenCalled();
});

// With no head, each probe ends at its own limit. With a head after 1 s and then silence, the
// downloads get a fresh 15 s for the body and end at 16 s, while the player keeps its single limit
// of 8 s for both. The segment probe is content with the head, hence 1 s.
test.each<[string, Fault, object[]]>([
  [
    'head',
    { transport: 'stall' },
    [
      { failmode: 'timeout_body', exitCode: 28, durationMs: 15_000 },
      { failmode: 'cloudflare_blocked', exitCode: 28, durationMs: 15_000, throughputKbps: 0 },
      { unavailableKind: 'timeout', elapsedMs: 8000 },
      { failmode: 'timeout', elapsedMs: 15_000 },
    ],
  ],
  [
    'body',
    { delayMs: 1000, flow: 'stalled' },
    [
      { httpCode: 206, bodyReadPath: 'aborted', exitCode: 56, durationMs: 16_000 },
      { failmode: 'throughput_collapse', exitCode: 56, durationMs: 16_000 },
      { unavailableKind: 'timeout_body', httpCode: 200, elapsedMs: 8000 },
      { reachable: true, elapsedMs: 1000 },
    ],
  ],
])('every probe ends though every host stalls in the %s', async (_, fault, expected) => {
  service.faults.set('outside', fault);
  const [[rows, ...others]] = await timed(probeAll());
  expect([rows[3], ...others]).toMatchObject(expected);
  // Each request that went out was also aborted, so no stalled connection stays open behind a
  // finished probe.
  expect(service.aborted('outside')).toHaveLength(service.received('outside').length);
});

test('a stream that stalls and a download that crawls are told apart from a dead way', async () => {
  service.faults.set(CDN, { transport: 'stall' });
  service.faults.set(SPEED_TEST_HOST, { delayMs: 12_000 });
  const [[player, throughput]] = await timed(Promise.all([probeInnerTubePlayer(), probeAxisBTunnelThroughput(NODE)]));
  // The player API itself answers in no time; the total of 5000 ms is 0 plus the wait for the
  // stream.
  expect(player).toMatchObject({ status: 'OK', gvsStatus: 'timeout', gvsElapsedMs: 5000, elapsedMs: 5000 });
  // 1,048,576 bytes are 8,388,608 bits; over 12,000 ms that makes 699 kbit/s. The download did
  // complete, so the exit code is 0 and only the failmode tells of the crawl.
  expect(throughput).toMatchObject({ throughputKbps: 699, failmode: 'throughput_collapse', exitCode: 0 });
});

// The times pick the stage: at 1 s the gate still waits, by 11 s it has given up and the unsigned
// requests hang, and by 26 s their 15 s limit has passed and the signed request is out.
test.each([
  ['at the gate', 1000, 0],
  ['among the unsigned URLs', 11_000, 3],
  ['at the signed URL', 26_000, 4],
])('when the tunnel goes %s, all ends at once and nothing more is sent', async (_, atMs, rowCount) => {
  service.faults.set('outside', { transport: 'stall' });
  const work = probeAll();
  await jest.advanceTimersByTimeAsync(atMs);
  const sent = service.received('outside').length;
  cancelVpnProbes();
  // Advancing by nothing lets pending promise callbacks run while the clock stands still, so
  // whatever ends here ended because of the cancellation and not of a timeout.
  await jest.advanceTimersByTimeAsync(0);
  expect(jest.getTimerCount()).toBe(0);
  expect((await work)[0]).toHaveLength(rowCount);
  expect([service.received('outside').length, service.aborted('outside').length]).toEqual([sent, sent]);
});

test('a backend that stalls does not hold a run whose tunnel has gone', async () => {
  service.faults.set(POOL, { transport: 'stall' });
  setTimeout(cancelVpnProbes, 11_000);
  // The pool is fetched from the start but awaited only after the unsigned URLs, so the run is
  // waiting for the backend when the tunnel goes.
  expect((await timed(probeAxisAVideoplaybackPool(NODE)))[1]).toBe(11_000);
});

test('no signature reaches a log, whatever becomes of its URL', async () => {
  const signature = 'S3cr3tS1gnatur3';
  const url = `https://${VIDEO_EDGE_HOSTS[0]}/videoplayback?sig=${signature}`;
  // Three ways for a signature to leak: echoed in a refusal's body, carried in the error of a
  // broken connection, and within text that does not parse as an address.
  const cases: [string, Fault][] = [
    [url, { status: 403, body: `${signature} is refused` }],
    [url, { transport: 'reset' }],
    [`no address?sig=${signature}`, {}],
  ];
  for (const [published, fault] of cases) {
    jest.advanceTimersByTime(300_000);
    await timed(signIn());
    publish(published);
    service.faults.set(CDN, { ...fault, when: ({ query }) => query.has('sig') });
    // Proves that the published URL was the one tried; with an old pool or the fallback, the check
    // for leaks would pass without testing anything.
    expect((await probeDelivery())[3]?.url).toBe(published);
  }
  await logger.flush();
  const logs = [...contents.values()].map((bytes) => Buffer.from(bytes).toString()).join();
  // Shows that the log was really written and holds the unparsable case, so the absence checked
  // below means something.
  expect(logs).toContain('url_parse_failed');
  // Also before the log's own redaction, which does not know every form.
  const said = logs + JSON.stringify(jest.mocked(fireMarker).mock.calls);
  // The base64 form matters because markers carry a body sample in that encoding. The refusal
  // begins with the signature, whose 15 bytes fill whole groups of three, so its 20 characters
  // would appear unchanged at the start of the encoded body.
  for (const form of [signature, btoa(signature)]) expect(said).not.toContain(form);
});
