/*
 * Checks that a cancel reaches scopes, linked requests and gates synchronously, with no wait
 * between the cancel and the expectations. The generation counter lives in the module and runs on
 * across tests, so it is compared relatively.
 */
import { logApp } from '@/utils/logger';
import {
  cancelVpnProbes,
  createVpnProbeAbortController,
  fireAndForgetScopeGate,
  getVpnProbeScope,
  isVpnProbeScopeActive,
} from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

test('a cancel ends the scopes and requests of the old tunnel before it returns, and only those', () => {
  const scope = getVpnProbeScope();
  expect(getVpnProbeScope()).toEqual(scope);
  const linked = createVpnProbeAbortController(scope);
  const unlinked = createVpnProbeAbortController(scope);
  unlinked.unlink();

  cancelVpnProbes();
  expect(isVpnProbeScopeActive(scope)).toBe(false);
  expect(linked.controller.signal.aborted).toBe(true);
  expect(unlinked.controller.signal.aborted).toBe(false);
  // An aborted signal fires no listener added later, so a late controller must be born aborted.
  expect(createVpnProbeAbortController(scope).controller.signal.aborted).toBe(true);

  const next = getVpnProbeScope();
  expect(next.generation).toBe(scope.generation + 1);
  expect(isVpnProbeScopeActive(next)).toBe(true);
  cancelVpnProbes();
  // No scope was taken since the last cancel, yet the generation still goes up: hence 2.
  cancelVpnProbes();
  expect(getVpnProbeScope().generation).toBe(next.generation + 2);
});

test('a batch stops with its tunnel, and tells so once', () => {
  // A count of -1 is logged as 0.
  const gate = fireAndForgetScopeGate('telegram', () => -1);
  expect(gate()).toBe(true);
  cancelVpnProbes();
  expect([gate(), gate()]).toEqual([false, false]);
  const stop = { batch: 'telegram', hosts_remaining: 0 };
  expect(jest.mocked(logApp).mock.calls).toEqual([['info', '[VPN609] probe_cleanup a2_scope_stop', stop]]);
});
