/*
 * Gathers the public face of the signed URL pool and creates its one shared source.
 */
import { createPoolSource } from './source';

export {
  computeSignedUrlAgeSeconds,
  loggableHostOf,
  nameplateOf,
  type SignedUrlEntry,
  type SignedUrlPool,
} from './entry';
export { evaluateV1PoolExhausted, type V1PoolAttempt } from './exhaustion';
export { pickFreshestSignedUrl, pickFreshestSignedUrlByNameplate } from './pick';
export type { V1PoolFetchResult } from './source';

/**
 * Created once on import, so importers share cache, breaker and statistics.
 */
export const { fetchV1PoolWithRetry, fetchSignedUrlPool, emitV1EndpointReliabilityStats } = createPoolSource();
