/*
 * Spreads one change of the reconnect state to everything that depends on it. The probes and the
 * process binding are started without being awaited, so the connection manager and the log hear of
 * the change before these have finished. A change from connected to reconnecting, for example,
 * fires the ticket marker, releases the binding and marks the tunnel as not ready.
 */
import { connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { runAndroid16UdpLeakProbe } from '@/utils/telemetry/android-update';
import { runOemNetInfoProbeAndLog } from '@/utils/telemetry/oem-network';
import { bindProcessToVpnNetwork, unbindProcessFromNetwork } from './process-binding';
import type { ReconnectState, ReconnectTrigger } from './types';

interface StateChange {
  from: ReconnectState;
  to: ReconnectState;
  trigger: ReconnectTrigger | undefined;
  nodeId: number;
  networkType: string | null;
}

/** Which ticket the tunnel ran on when it broke. */
function fireTicketLifecycle(nodeId: number): void {
  // No ticket issued yet gives null for the age instead of a false number. The remaining time is
  // rounded to seconds, 90,400 ms giving 90, and turns negative once the ticket has expired.
  const ticket = connectionManager.getLastIssuedTicketSnapshot();
  const ageMs = ticket.issuedAtMs === null ? null : Date.now() - ticket.issuedAtMs;
  fireMarker('sprint55-ticket-lifecycle', {
    phase: 'reconnecting',
    issue_seq: ticket.issueSeq,
    ticket_node_id: ticket.nodeId,
    selected_node_id: nodeId,
    node_match: ticket.nodeId === null ? null : ticket.nodeId === nodeId,
    node_match_source: 'last_issued_snapshot',
    ticket_ttl_sec: ticket.ttlSec,
    ticket_remaining_sec: ticket.expiresAtMs === null ? null : Math.round((ticket.expiresAtMs - Date.now()) / 1_000),
    issued_ms_ago: ageMs,
    snapshot_age_ms: ageMs,
    reconnect_state: 'reconnecting',
    value_source: 'last_issued_snapshot',
  });
}

/** Tells the phone's probes, the process binding, the connection manager and the log of a new state. */
export function announceState({ from, to, trigger, nodeId, networkType }: StateChange): void {
  const stateTransition = `${from}->${to}`;
  const occasion = { trigger: `state:${stateTransition}` };
  if (to === 'reconnecting') fireTicketLifecycle(nodeId);
  void runOemNetInfoProbeAndLog({ stateTransition, treatCn: false, previousStable: networkType ?? '' });
  void runAndroid16UdpLeakProbe({ ...occasion, vpnActive: to === 'connected' });
  if (to === 'connected') void bindProcessToVpnNetwork(occasion);
  if (from === 'connected') void unbindProcessFromNetwork(occasion);
  // Suspension leaves the readiness flag as it was; each other state sets it, to true for
  // connected alone.
  if (to !== 'suspended') connectionManager.setTunnelReady(to === 'connected');
  logApp('info', '[ReconnectManager] 狀態變更', { from, to, trigger });
}
