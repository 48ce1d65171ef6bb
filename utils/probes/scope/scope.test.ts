import { cancelVpnProbes, createVpnProbeAbortController, getVpnProbeScope, isVpnProbeScopeActive } from '.';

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
  expect(createVpnProbeAbortController(scope).controller.signal.aborted).toBe(true);

  const next = getVpnProbeScope();
  expect(next.generation).toBe(scope.generation + 1);
  expect(isVpnProbeScopeActive(next)).toBe(true);
  cancelVpnProbes();
  cancelVpnProbes();
  expect(getVpnProbeScope().generation).toBe(next.generation + 2);
});
