import { logApp } from '@/utils/logger';
import { VPN609_MARKER } from '@/utils/probes/cleanup';
import { cancelVpnProbes } from '@/utils/probes/scope';

/** What the probes have under way goes through the tunnel that is about to be replaced. */
export function renewProbeScope(origin: string, nodeId: number | null): void {
  cancelVpnProbes();
  logApp('info', `${VPN609_MARKER} scope_renewed`, { origin, node_id: nodeId });
}
