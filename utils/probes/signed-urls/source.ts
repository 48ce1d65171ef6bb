/*
 * Serves the pool from memory while it is fresh, and otherwise asks the backend up to three times.
 * Fetches that use up all attempts are counted, and three in a row open a breaker that keeps
 * requests back for a minute. The cache is looked at before the breaker. Each attempt is also
 * noted in the statistics, whether it fails or not.
 */
import { sleep, systemClock, type Clock } from '@/utils/common/clock';
import { requestPool, type FailureReason } from './attempt';
import type { SignedUrlPool } from './entry';
import { createEndpointStatistics } from './statistics';

const CACHE_LIFE_MS = 300_000;
const ATTEMPTS = [
  { delayMs: 0, timeoutMs: 5_000 },
  { delayMs: 1_000, timeoutMs: 8_000 },
  { delayMs: 3_000, timeoutMs: 12_000 },
] as const;
/**
 * '401', '4xx' and 'parse' are missing here: after them the fetch ends without another attempt.
 */
const RETRIED: readonly FailureReason[] = ['timeout', '5xx', 'network'];
const FAILED_FETCHES_TO_OPEN = 3;
const BREAKER_OPEN_MS = 60_000;

export interface V1PoolFetchResult {
  pool: SignedUrlPool | null;
  cacheHit: boolean;
  /** How the first attempt ended; null when there was no request. */
  firstStatusCode: string | null;
  /** Of the last attempt that failed. */
  retryReason: FailureReason | null;
  /**
   * A cache hit says 1 although nothing was sent; an open breaker says 0.
   */
  attemptCount: number;
  totalDurationMs: number;
  /** The breaker was open, or this fetch opened it. */
  circuitBreakerOpen: boolean;
  poolGenerationAgeMs: number | null;
}

const NO_REQUEST: Readonly<V1PoolFetchResult> = {
  pool: null,
  cacheHit: false,
  firstStatusCode: null,
  retryReason: null,
  attemptCount: 0,
  totalDurationMs: 0,
  circuitBreakerOpen: false,
  poolGenerationAgeMs: null,
};

/**
 * The age is what the backend stated, in milliseconds; time spent in the cache is not added.
 */
function withPool(result: V1PoolFetchResult, pool: SignedUrlPool): V1PoolFetchResult {
  return { ...result, pool, poolGenerationAgeMs: pool.pool_age_seconds === null ? null : pool.pool_age_seconds * 1000 };
}

/** The backend's pool behind a cache, retries and a circuit breaker. None of its operations rejects. */
export function createPoolSource(clock: Clock = systemClock) {
  const statistics = createEndpointStatistics();
  let cache: { pool: SignedUrlPool; arrivedAt: number } | null = null;
  /** Fetches in a row that used up all their attempts. */
  let failedFetches = 0;
  // 0 means that the breaker has not opened since it was last closed.
  let openUntilMs = 0;

  function closeBreaker(): void {
    failedFetches = 0;
    openUntilMs = 0;
  }

  async function askBackend(): Promise<V1PoolFetchResult> {
    const startedAt = clock.now();
    // A copy, because the loop writes into it and `NO_REQUEST` is shared.
    const result: V1PoolFetchResult = { ...NO_REQUEST };
    for (const { delayMs, timeoutMs } of ATTEMPTS) {
      if (delayMs > 0) await sleep(delayMs, clock);
      // Taken after the pause, so the statistics hold only the request's own time, while
      // `totalDurationMs` includes the pauses.
      const askedAt = clock.now();
      const { pool, reason, hint } = await requestPool(timeoutMs);
      statistics.note(reason, clock.now() - askedAt);
      result.attemptCount += 1;
      // Only the first attempt sets this; `retryReason` below is overwritten by each later
      // failure.
      result.firstStatusCode ??= hint;
      result.retryReason = reason ?? result.retryReason;
      result.totalDurationMs = clock.now() - startedAt;
      if (pool) {
        closeBreaker();
        cache = { pool, arrivedAt: clock.now() };
        return withPool(result, pool);
      }
      // The backend stands and has refused: that is nothing for the breaker.
      if (!RETRIED.includes(reason)) return result;
    }
    // Reached only when the last attempt too failed with a retried reason.
    failedFetches += 1;
    if (failedFetches < FAILED_FETCHES_TO_OPEN) return result;
    openUntilMs = clock.now() + BREAKER_OPEN_MS;
    return { ...result, circuitBreakerOpen: true };
  }

  async function fetchV1PoolWithRetry(): Promise<V1PoolFetchResult> {
    const now = clock.now();
    if (cache && now - cache.arrivedAt < CACHE_LIFE_MS) {
      return withPool({ ...NO_REQUEST, cacheHit: true, attemptCount: 1 }, cache.pool);
    }
    if (openUntilMs > now) return { ...NO_REQUEST, circuitBreakerOpen: true };
    // The minute is over. Clearing the count as well means that it takes three more failed fetches
    // to open the breaker again.
    if (openUntilMs > 0) closeBreaker();
    return askBackend();
  }

  return {
    fetchV1PoolWithRetry,
    fetchSignedUrlPool: async (): Promise<SignedUrlPool | null> => (await fetchV1PoolWithRetry()).pool,
    emitV1EndpointReliabilityStats: statistics.report,
  };
}
