export { COALESCE_JOIN_WINDOW_MS, createRefreshCoalescer, type RefreshCoalescer } from './coalescer';
export { createSingleFlight, INFLIGHT_STALE_MS, type SingleFlight } from './single-flight';
