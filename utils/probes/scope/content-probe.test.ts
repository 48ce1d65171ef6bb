import { logApp } from '@/utils/logger';
import {
  bindVpnProbeScopeCancellation,
  cancelVpnProbes,
  contentProbeRun,
  fireAndForgetScopeGate,
  getVpnProbeScope,
  newContentProbeAbortController,
  setContentProbeScheduleReset,
} from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('a request follows its tunnel for 35 s', () => {
  const early = newContentProbeAbortController();
  jest.advanceTimersByTime(35_000);
  const late = newContentProbeAbortController();
  cancelVpnProbes();
  expect([early.signal.aborted, late.signal.aborted]).toEqual([false, true]);
});

test('a cancel ends the run and forgets its schedule once, before it returns', () => {
  const reset = jest.fn();
  setContentProbeScheduleReset(reset);
  bindVpnProbeScopeCancellation(getVpnProbeScope());
  bindVpnProbeScopeCancellation(getVpnProbeScope());
  const handle = newContentProbeAbortController();
  Object.assign(contentProbeRun, { scope: getVpnProbeScope(), handle });
  const gate = fireAndForgetScopeGate('telegram', () => -1);
  expect(gate()).toBe(true);

  cancelVpnProbes();
  expect(reset).toHaveBeenCalledTimes(1);
  expect(contentProbeRun).toEqual({ scope: null, handle: null });
  expect(handle.signal.aborted).toBe(true);
  expect([gate(), gate()]).toEqual([false, false]);
  const stop = { batch: 'telegram', hosts_remaining: 0 };
  expect(jest.mocked(logApp).mock.calls).toEqual([['info', '[VPN609] probe_cleanup a2_scope_stop', stop]]);
});
