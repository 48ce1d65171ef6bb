import { logApp } from '@/utils/logger';
import { createScopeWorkerGate, VPN609_MARKER, type ScopeWorkerGate } from '@/utils/probes/cleanup';
import { createVpnProbeAbortController, getVpnProbeScope, isVpnProbeScopeActive, type VpnProbeScope } from './scope';

/** No request of the content probe lives longer than its own time-outs allow. */
const REQUEST_LINK_MS = 35_000;

/**
 * The full content-probe run in progress. The run sets both at its start and drops each at
 * its end, while it is still its own.
 */
export const contentProbeRun: { scope: VpnProbeScope | null; handle: AbortController | null } = {
  scope: null,
  handle: null,
};

const currentScope = () => contentProbeRun.scope ?? getVpnProbeScope();

/** The controller of one content-probe request. */
export function newContentProbeAbortController(): AbortController {
  const { controller, unlink } = createVpnProbeAbortController(currentScope());
  setTimeout(unlink, REQUEST_LINK_MS);
  return controller;
}

/** Lets a batch that nobody waits for go on only while its tunnel stands. */
export function fireAndForgetScopeGate(batch: string, notStarted: () => number): ScopeWorkerGate {
  const scope = currentScope();
  return createScopeWorkerGate(
    () => isVpnProbeScopeActive(scope),
    () => logApp('info', `${VPN609_MARKER} a2_scope_stop`, { batch, hosts_remaining: Math.max(0, notStarted()) }),
  );
}

const boundSignals = new WeakSet<AbortSignal>();
let resetSchedule: () => void = () => undefined;

/** Filled by the scheduler of the content probe: forgets what it has pending and in flight. */
export function setContentProbeScheduleReset(reset: () => void): void {
  resetSchedule = reset;
}

/** From now on a cancel of this scope also ends and forgets the content probe's work. */
export function bindVpnProbeScopeCancellation(scope: VpnProbeScope): void {
  if (boundSignals.has(scope.signal)) return;
  boundSignals.add(scope.signal);
  const reset = () => {
    const { handle } = contentProbeRun;
    contentProbeRun.handle = null;
    handle?.abort();
    resetSchedule();
    if (contentProbeRun.scope?.signal === scope.signal) contentProbeRun.scope = null;
  };
  scope.signal.addEventListener('abort', reset, { once: true });
}
