/*
 * Runs the pool source against a faked `apiFetch` and a fake clock, then checks the choice of a
 * URL, its age and the exhaustion rule as plain functions. The limits are tested on both sides, a
 * millisecond or a second apart, so a changed constant or comparison shows up here.
 */
import { HttpFailure } from '@/platform/http';
import { apiFetch, ApiError, HttpStatusError } from '@/utils/api-interceptor';
import { TicketDenyError } from '@/utils/backend/message';
import { fireMarker } from '@/utils/fire-marker';
import {
  computeSignedUrlAgeSeconds,
  evaluateV1PoolExhausted,
  pickFreshestSignedUrl,
  pickFreshestSignedUrlByNameplate,
  type SignedUrlEntry,
} from '.';
import { createPoolSource } from './source';

// The error classes stay real, because the code under test tells failures apart with `instanceof`.
jest.mock('@/utils/api-interceptor', () => ({
  ...jest.requireActual('@/utils/api-interceptor/errors'),
  apiFetch: jest.fn(),
}));
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

const backend = jest.mocked(apiFetch);
const inSeconds = (seconds: number) => new Date(Date.now() + seconds * 1000).toISOString();
const poolOf = (...urls: SignedUrlEntry[]) => ({ urls, pool_size: urls.length, pool_age_seconds: 7 });
/**
 * The URL spells out edge and lifetime, as in "rr1/200", so an expectation can name the entry it
 * wants.
 */
const entry = (edge: string, lifeSeconds: number, fields: Partial<SignedUrlEntry> = {}): SignedUrlEntry => ({
  url: `${edge}/${lifeSeconds}`,
  host: `${edge}---sn-a.cdn.test`,
  expires_at: inSeconds(lifeSeconds),
  generated_at: inSeconds(0),
  video_id: 'video',
  itag: 18,
  ...fields,
});

let source: ReturnType<typeof createPoolSource>;

/**
 * The fetch must not be awaited before the timers run: its pauses between attempts pass only on
 * the fake clock, and it would hang.
 */
async function fetchPool() {
  const result = source.fetchV1PoolWithRetry();
  await jest.runAllTimersAsync();
  return result;
}

// A new source for each test starts with an empty cache, a closed breaker and no statistics.
beforeEach(() => {
  jest.useFakeTimers();
  jest.resetAllMocks();
  source = createPoolSource();
});
afterEach(() => jest.useRealTimers());

describe('fetching the pool', () => {
  test('a pool serves for five minutes, without the entries that name no URL', async () => {
    const good = entry('rr1', 600);
    backend.mockResolvedValue({ ...poolOf(), urls: [null, { host: 'a' }, good] });
    expect(await fetchPool()).toMatchObject({ pool: { urls: [good] }, firstStatusCode: '200', retryReason: null });

    // At an age of 299,999 ms the cache still serves; one millisecond later it is 300,000, no
    // longer below the limit, and the backend is asked again.
    jest.advanceTimersByTime(299_999);
    expect(await fetchPool()).toMatchObject({ cacheHit: true, attemptCount: 1, poolGenerationAgeMs: 7000 });
    jest.advanceTimersByTime(1);
    expect(await fetchPool()).toMatchObject({ cacheHit: false });
    expect(backend).toHaveBeenCalledTimes(2);
  });

  test('later attempts wait and get more time, and all are reported once', async () => {
    backend
      .mockImplementationOnce(
        () => new Promise((_, reject) => setTimeout(reject, 5000, new HttpFailure('timeout', ''))),
      )
      .mockRejectedValueOnce(new HttpStatusError(502, ''))
      .mockResolvedValueOnce(poolOf());
    // The first attempt takes 5000 ms, the pauses 1000 and 3000, and the other answers no time:
    // 9000. The reason of the last failure stays although the third attempt succeeds.
    const expected = { firstStatusCode: 'timeout', retryReason: '5xx', attemptCount: 3, totalDurationMs: 9000 };
    expect(await fetchPool()).toMatchObject({ pool: poolOf(), ...expected });
    expect(backend.mock.calls.map(([, , options]) => options?.timeout)).toEqual([5000, 8000, 12_000]);

    // The second report finds nothing noted since the first and fires no marker.
    source.emitV1EndpointReliabilityStats();
    source.emitV1EndpointReliabilityStats();
    const counts = { total_gets: 3, success_count: 1, timeout_count: 1, status_5xx_count: 1, other_count: 0 };
    // Two failures of three make 67 percent. The latencies 5000, 0 and 0 leave out the pauses, so
    // they average 1667, and the p99 is at index floor(2.97) = 2, the slowest.
    const figures = { fail_rate_pct: 67, avg_latency_ms: 1667, p99_latency_ms: 5000 };
    expect(jest.mocked(fireMarker).mock.calls).toEqual([
      ['sprint32-v1-pool-endpoint-latency-fail-rate', expect.objectContaining({ ...counts, ...figures })],
    ]);
  });

  // The last column is the number of attempts: a refusal or an unreadable reply ends the fetch at
  // once, while 'network' uses up all three. The "404" in the host name must not be read as a
  // status.
  test.each([
    ['a 404', new HttpStatusError(404, ''), '4xx', '404', 1],
    ['a denial', new TicketDenyError(403, 'TIER_EXPIRED', null, {}), '4xx', '403', 1],
    ['a 401 in the envelope', new ApiError(401, '请重新登录'), '401', '401', 1],
    ['a host with a status in its name', new HttpFailure('dns', 'api-404.test'), 'network', 'network', 3],
    ['a missing token', new Error('请先登录'), 'network', 'network', 3],
    ['a reply that is no pool', { urls: [] }, 'parse', 'parse', 1],
  ])('%s', async (_, outcome, retryReason, firstStatusCode, attemptCount) => {
    backend.mockImplementation(() => (outcome instanceof Error ? Promise.reject(outcome) : Promise.resolve(outcome)));
    expect(await fetchPool()).toMatchObject({ pool: null, retryReason, firstStatusCode, attemptCount });
  });

  test('three failed fetches close the endpoint for a minute; a refusal between them changes nothing', async () => {
    const opensAfter = async (status: number) => {
      backend.mockRejectedValue(new HttpStatusError(status, ''));
      return (await fetchPool()).circuitBreakerOpen;
    };
    // The 404 neither counts as a failed fetch nor resets the two before it, so the next 503 is
    // the third.
    for (const status of [503, 503, 404]) expect(await opensAfter(status)).toBe(false);
    expect(await opensAfter(503)).toBe(true);

    // The breaker is open while its end lies after now, so it closes at exactly 60,000 ms. The
    // count has started afresh by then, and one more failed fetch does not open it.
    jest.advanceTimersByTime(59_999);
    expect(await fetchPool()).toMatchObject({ circuitBreakerOpen: true, attemptCount: 0 });
    jest.advanceTimersByTime(1);
    expect(await fetchPool()).toMatchObject({ circuitBreakerOpen: false, attemptCount: 3 });
  });
});

describe('choosing a URL', () => {
  test('the freshest has a minute left at least, and is the first of equals', () => {
    // One entry is a second short of the limit. The other's expiry parses to NaN, which fails the
    // comparison.
    const unusable = [entry('rr1', 59), entry('rr2', 900, { expires_at: 'soon' })];
    expect(pickFreshestSignedUrl(poolOf(...unusable))).toBeNull();
    expect(pickFreshestSignedUrl(poolOf(...unusable, entry('rr3', 60), entry('rr4', 60)))?.url).toBe('rr3/60');
  });

  test('edges take turns, each with its freshest URL', () => {
    const named = entry('r1', 900, { host_nameplate: 'rr3' });
    // The nameplate given by the backend wins over the one in the host, so `named` belongs to rr3.
    // The rr4 entry has too little life left to get a turn.
    const pool = poolOf(entry('rr1', 100), named, entry('rr12', 70), entry('rr1', 200), entry('rr4', 59));
    const probedAt = new Map(Object.entries({ rr1: 1000, rr3: 2000 }));
    // An edge that was never probed goes before those with a time.
    expect(pickFreshestSignedUrlByNameplate(pool, probedAt)?.url).toBe('rr12/70');
    expect(pickFreshestSignedUrlByNameplate(pool, probedAt.set('rr12', 3000))?.url).toBe('rr1/200');
    // With no times at all the edges tie, and the first in the pool wins.
    expect(pickFreshestSignedUrlByNameplate(pool, new Map())?.url).toBe('rr1/200');
  });

  test('its age is whole seconds, never negative, and unknown for a time that does not parse', () => {
    const age = (generated_at: string) => computeSignedUrlAgeSeconds(entry('rr1', 60, { generated_at }));
    // A time ahead of this clock gives 0.
    expect([inSeconds(-90.9), inSeconds(5), 'earlier'].map(age)).toEqual([90, 0, null]);
  });
});

// The window includes its edge: at 30,000 a probe from time 0 still counts, at 30,001 it does not.
// Three failures on two edges are not enough, and one success among four probes rules exhaustion
// out.
test.each([
  ['three edges failed', ['a', 'b', 'c'], null, 30_000, true],
  ['two edges failed', ['a', 'b', 'b'], null, 0, false],
  ['one probe passed', ['a', 'b', 'c', 'd'], 'd', 0, false],
  ['the failures are old', ['a', 'b', 'c'], null, 30_001, false],
])('exhaustion when %s', (_, edges, passed, nowMs, shouldFire) => {
  const attempts = edges.map((nameplate) => ({ nameplate, success: nameplate === passed, tsMs: 0 }));
  expect(evaluateV1PoolExhausted(attempts, nowMs).shouldFire).toBe(shouldFire);
});
