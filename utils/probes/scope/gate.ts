import { logApp } from '@/utils/logger';
import { createScopeWorkerGate, VPN609_MARKER, type ScopeWorkerGate } from '@/utils/probes/cleanup';
import { getVpnProbeScope, isVpnProbeScopeActive } from './scope';

/** Lets a batch that nobody waits for go on only while its tunnel stands. */
export function fireAndForgetScopeGate(batch: string, notStarted: () => number): ScopeWorkerGate {
  const scope = getVpnProbeScope();
  return createScopeWorkerGate(
    () => isVpnProbeScopeActive(scope),
    () => logApp('info', `${VPN609_MARKER} a2_scope_stop`, { batch, hosts_remaining: Math.max(0, notStarted()) }),
  );
}
