export { COALESCE_JOIN_WINDOW_MS, createRefreshCoalescer, type BeginAnswer, type RefreshCoalescer } from './coalescer';
export { createSingleFlight, INFLIGHT_STALE_MS, type FlightAnswer, type SingleFlight } from './single-flight';
