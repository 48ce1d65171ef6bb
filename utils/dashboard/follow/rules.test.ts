/*
 * Checks three rules apart from the connected fixture: which look at the engine calls for a sync,
 * that the counted seconds have no gap, and which failed checks settle nothing. The first and the
 * last feed tables to plain functions, while the second runs a real dashboard store on fake
 * timers.
 */
import { systemClock, type Clock } from '@/utils/common/clock';
import { createDashboard } from '..';
import { NO_TRAFFIC } from '../state';
import { shouldResyncOnLivenessLoss, type LivenessInput } from './liveness';
import { countSeconds } from './seconds';
import { isInconclusiveSoftValidation } from './validate';

test.each<[Partial<LivenessInput>, string]>([
  [{}, 'native_not_running'],
  [{ isSwitching: true }, 'switching'],
  [{ appState: 'background' }, 'not_foreground'],
  [{ appState: 'background', isStopTold: true }, 'native_not_running'],
  [{ alive: null }, 'alive_unavailable'],
  [{ alive: { isRunning: true, isConnected: false } }, 'running_but_not_connected_observed'],
])('a look at a stopped engine with %j ends in %s', (change, reason) => {
  const alive = { isRunning: false, isConnected: false };
  const calm = { isVpnConnected: true, isVpnBusy: false, isSwitching: false, appState: 'active', isStopTold: false };
  // The row's change is spread last, so that alive: null replaces the stopped engine of the
  // default input.
  const input = { ...calm, alive, ...change };
  expect(shouldResyncOnLivenessLoss(input)).toEqual({ resync: reason === 'native_not_running', reason });
});

test('the time of a connection leaves no second out, though timers come late', async () => {
  jest.useFakeTimers();
  // Each timer fires 40 ms late. Adding one per tick of 1,040 ms would reach only 58 after 60.5
  // seconds, where 60 is expected.
  const clock: Clock = { ...systemClock, setTimer: (work, delayMs) => setTimeout(work, delayMs + 40) };
  const dashboard = createDashboard({ clock });
  Object.assign(dashboard.held, { isFocused: true, appStateNow: 'active' });
  const stop = countSeconds(dashboard, () => NO_TRAFFIC);
  const seen = new Set<number>();
  dashboard.store.subscribe(() => void seen.add(dashboard.store.get().connectedSeconds));
  dashboard.store.set({ isVpnConnected: true });
  await jest.advanceTimersByTimeAsync(60_500);
  // A Set keeps the order of first insertion, so this also proves that the seconds 0 to 60 came in
  // order.
  expect([...seen]).toEqual(Array.from({ length: 61 }, (_, second) => second));
  stop();
  jest.useRealTimers();
});

test.each([
  ['unexpected-exit-ip', false],
  ['google-reach-gate-fail:http_500', false],
  ['google-reach-gate-fail:aborted-5s-timeout', true],
  ['all-probes-failed', true],
])('the check result %s leaves the question open: %s', (reason, isOpen) => {
  expect(isInconclusiveSoftValidation(reason)).toBe(isOpen);
});
