import { logApp } from '@/utils/logger';
import { createScopeWorkerGate, VPN609_MARKER, type ScopeWorkerGate } from '@/utils/probes/cleanup';
import { getVpnProbeScope, isVpnProbeScopeActive, type VpnProbeScope } from './scope';

/** Lets a batch that nobody waits for go on only while its tunnel stands. */
export function fireAndForgetScopeGate(batch: string, notStarted: () => number): ScopeWorkerGate {
  const scope = getVpnProbeScope();
  return createScopeWorkerGate(
    () => isVpnProbeScopeActive(scope),
    () => logApp('info', `${VPN609_MARKER} a2_scope_stop`, { batch, hosts_remaining: Math.max(0, notStarted()) }),
  );
}

/** Stands for the newest full run of the content probe while that is measuring. */
let runHandle: object | null = null;

/** Returns what the run calls when it has measured; by then a newer run may hold the place. */
export function beginContentProbeRun(scope: VpnProbeScope): () => void {
  bindVpnProbeScopeCancellation(scope);
  const handle = {};
  runHandle = handle;
  return () => {
    if (runHandle === handle) runHandle = null;
  };
}

/** Writes the measuring run off, and says whether there was one. Its requests go on. */
export function dropContentProbeRunHandle(): boolean {
  const wasMeasuring = runHandle !== null;
  runHandle = null;
  return wasMeasuring;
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
    dropContentProbeRunHandle();
    resetSchedule();
  };
  scope.signal.addEventListener('abort', reset, { once: true });
}
