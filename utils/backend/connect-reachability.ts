import { asFiniteNumber } from '@/utils/common/check';

type Reachability = 'unknown' | 'reachable_fast' | 'degraded_slow' | 'blocked';

/** How one attempt of a backend request ended. */
export interface HostOutcome {
  /** Position among the built-in origins, or -1 for a preferred or dynamic route. */
  host_idx: number;
  outcome: 'ok' | 'timeout' | 'refused' | 'dns_fail' | 'error';
  rtt_ms: number;
}

/** What was seen of the backend and the engine since the current connect attempt began. */
export interface ConnectReachabilitySnapshot {
  boApiReachability: Reachability;
  /** The slowest outcome so far. */
  boApiRttMs: number;
  dohReachability: Reachability;
  /** Of the latest backend request that recorded any. */
  backendFetchHostOutcomes: readonly HostOutcome[];
  backendFetchAllExhausted: boolean;
  dialFailObserved: boolean;
  gfwBaselineExcluded: boolean;
}

const MAX_HOST_OUTCOMES = 16;
const SLOW_FROM_MS = 1_000;

const UNSEEN: ConnectReachabilitySnapshot = {
  boApiReachability: 'unknown',
  boApiRttMs: 0,
  dohReachability: 'unknown',
  backendFetchHostOutcomes: [],
  backendFetchAllExhausted: false,
  dialFailObserved: false,
  gfwBaselineExcluded: true,
};

let seen = UNSEEN;

function speedOf(elapsedMs: number): Reachability {
  if (elapsedMs <= 0) return 'unknown';
  return elapsedMs < SLOW_FROM_MS ? 'reachable_fast' : 'degraded_slow';
}

/** A blocked backend stays blocked until the next reset. */
export function recordBoApiOutcome(elapsedMs: number, blocked: boolean): void {
  const boApiRttMs = Math.max(seen.boApiRttMs, asFiniteNumber(elapsedMs) ?? 0);
  const stuck = blocked || seen.boApiReachability === 'blocked';
  seen = { ...seen, boApiRttMs, boApiReachability: stuck ? 'blocked' : speedOf(boApiRttMs) };
}

export function recordBackendFetchOutcomes(outcomes: readonly HostOutcome[], allExhausted: boolean): void {
  const backendFetchHostOutcomes = outcomes.slice(0, MAX_HOST_OUTCOMES);
  seen = { ...seen, backendFetchHostOutcomes, backendFetchAllExhausted: allExhausted };
}

export function markDialFailObserved(): void {
  seen = { ...seen, dialFailObserved: true };
}

export function getConnectReachabilitySnapshot(): ConnectReachabilitySnapshot {
  return { ...seen, backendFetchHostOutcomes: [...seen.backendFetchHostOutcomes] };
}

export function resetConnectReachabilityTracker(): void {
  seen = UNSEEN;
}
