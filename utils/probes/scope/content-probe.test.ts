/*
 * Checks how runs of the content probe replace one another and how a cancel reaches them, with the
 * logger as the only mock. The module's state outlives a test, so the second one starts with the
 * scope and the run that the first has left.
 */
import { logApp } from '@/utils/logger';
import {
  beginContentProbeRun,
  bindVpnProbeScopeCancellation,
  cancelVpnProbes,
  dropContentProbeRunHandle,
  fireAndForgetScopeGate,
  getVpnProbeScope,
  setContentProbeScheduleReset,
} from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

test('a run that ends leaves a newer one its place', () => {
  const endOlder = beginContentProbeRun(getVpnProbeScope());
  beginContentProbeRun(getVpnProbeScope());
  endOlder();
  expect([dropContentProbeRunHandle(), dropContentProbeRunHandle()]).toEqual([true, false]);
});

test('a cancel ends the run and forgets its schedule once, before it returns', () => {
  const reset = jest.fn();
  setContentProbeScheduleReset(reset);
  // The first test has bound this signal already, so no second listener is added and the reset
  // runs once.
  bindVpnProbeScopeCancellation(getVpnProbeScope());
  beginContentProbeRun(getVpnProbeScope());
  const gate = fireAndForgetScopeGate('telegram', () => -1);
  expect(gate()).toBe(true);

  cancelVpnProbes();
  expect(reset).toHaveBeenCalledTimes(1);
  expect(dropContentProbeRunHandle()).toBe(false);
  expect([gate(), gate()]).toEqual([false, false]);
  const stop = { batch: 'telegram', hosts_remaining: 0 };
  expect(jest.mocked(logApp).mock.calls).toEqual([['info', '[VPN609] probe_cleanup a2_scope_stop', stop]]);
});
