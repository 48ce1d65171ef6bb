/*
 * Checks what a connect attempt reports through markers: the class of a failure, and the probe
 * that follows a success. Both tests reuse one attempt object over several rounds, so they also
 * show that nothing carries over from one round to the next.
 */
import { fired } from '@/tests/fixtures/fired-markers';
import { playService } from '@/tests/fixtures/played-service';
import {
  markDialFailObserved,
  recordBackendFetchOutcomes,
  recordBoApiOutcome,
} from '@/utils/backend/connect-reachability';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { createConnectAttempt } from './connect-attempt';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

// Clearing the mocks drops the markers of the previous test.
beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
});
afterEach(() => jest.useRealTimers());

test('a failed attempt is classed once, by what was seen since it began', () => {
  const attempt = createConnectAttempt();
  const findings = [() => recordBackendFetchOutcomes([], true), markDialFailObserved, () => recordBoApiOutcome(9, true)];
  for (let from = 0; from <= findings.length; from += 1) {
    attempt.beginConnectAttempt();
    // Each round leaves out one more finding from the front: first all three are seen, then the
    // last two, then the last, then none.
    findings.slice(from).forEach((find) => find());
    attempt.noteConnectAttemptFailed();
    // The second call must add nothing: four rounds give four classes, not eight.
    attempt.noteConnectAttemptFailed();
  }
  const classes = fired('sprint51-connect-fail-class').map(({ fail_class }) => fail_class);
  expect(classes).toEqual(['backend_unreachable', 'profile_rejected', 'backend_blocked', 'unknown']);
});

test('a new tunnel is probed after 15 s, unless it is closed or another attempt begins', async () => {
  playService();
  const attempt = createConnectAttempt();
  // Either way of ending must leave no timer pending.
  for (const end of [cancelVpnProbes, attempt.beginConnectAttempt]) {
    attempt.noteConnectAttemptSucceeded();
    end();
    expect(jest.getTimerCount()).toBe(0);
  }
  attempt.noteConnectAttemptSucceeded();
  await jest.advanceTimersByTimeAsync(14_999);
  expect(fired('sprint52-data-plane-liveness')).toEqual([]);
  // The probe is due 1 ms into this second; the rest gives it time to finish.
  await jest.advanceTimersByTimeAsync(1_000);
  expect(fired('sprint52-data-plane-liveness')).toMatchObject([{ rawIpOk: true, domainOk: true }]);
  expect(fired('sprint51-connect-fail-class')[0]).toMatchObject({ fail_class: 'none', dialFailObserved: false });
});
