import {
  getConnectReachabilitySnapshot,
  recordBackendFetchOutcomes,
  recordBoApiOutcome,
  resetConnectReachabilityTracker,
} from './connect-reachability';

beforeEach(resetConnectReachabilityTracker);

it.each<[string, [number, boolean][], string, number]>([
  ['the slowest reply decides', [[300, false], [1500, false], [200, false]], 'degraded_slow', 1500],
  ['a blocked backend stays blocked', [[300, false], [40, true], [200, false]], 'blocked', 300],
  ['a useless time tells nothing', [[-5, false], [Number.NaN, false]], 'unknown', 0],
])('%s', (_, outcomes, reachability, rttMs) => {
  outcomes.forEach(([elapsedMs, blocked]) => recordBoApiOutcome(elapsedMs, blocked));
  expect(getConnectReachabilitySnapshot()).toMatchObject({ boApiReachability: reachability, boApiRttMs: rttMs });
});

it('keeps the first sixteen host outcomes of the latest request, until the next connect attempt', () => {
  const outcomes = Array.from({ length: 20 }, (_, at) => ({ host_idx: at, outcome: 'error' as const, rtt_ms: 1 }));
  recordBackendFetchOutcomes(outcomes, true);
  expect(getConnectReachabilitySnapshot()).toMatchObject({
    backendFetchHostOutcomes: outcomes.slice(0, 16),
    backendFetchAllExhausted: true,
  });
  resetConnectReachabilityTracker();
  expect(getConnectReachabilitySnapshot()).toMatchObject({ backendFetchHostOutcomes: [], backendFetchAllExhausted: false });
});
