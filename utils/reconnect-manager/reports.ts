/*
 * Marks a node that keeps failing as down, so that it is told once: to the log, to the
 * supervision's owner, and as a connectivity report that names the outbound in use.
 */
import { reportConnectivity, type ConnectivityEvent } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { subOutboundUnknownFor } from '@/utils/tunnel/outbound-tags';
import type { Kept } from './kept';
import type { Supervision } from './supervision';

function resolveProtocolForReport({ connectionMode }: Kept): string {
  // With no outbound selected, the tag comes from the connection mode, and a mode other than 'sk6'
  // counts as 'vless'.
  return vedo().getSelectedSubOutbound() || subOutboundUnknownFor(connectionMode === 'sk6' ? 'sk6' : 'vless');
}

export function reportFallbackSwitch(kept: Kept, event: Omit<ConnectivityEvent, 'eventType'>): void {
  const protocol = resolveProtocolForReport(kept);
  void reportConnectivity({ nodeId: kept.nodeId, eventType: 'fallback_switch', protocol, ...event });
}

/** Full reconnects avoid the present node from here on. Told once a node. */
export function markNodeDown(supervision: Supervision, consecutiveFailures: number, errorCode: string): void {
  const { kept, downNodes } = supervision;
  const { nodeId } = kept;
  if (downNodes.has(nodeId)) return;
  // Entered before the callback, so that a call from within it tells nothing twice. A supervision
  // that replaces this one takes over the set, marks included.
  downNodes.add(nodeId);
  logApp('warn', '[ReconnectManager] 節點標記為 down', { nodeId, consecutiveFailures });
  supervision.tell((to) => to.onNodeDown?.(nodeId));
  reportFallbackSwitch(kept, { errorCode });
}
