import { MEMBER_NODE_COOLDOWN_DENIED_FLOOR } from '@/settings/node-cooldown';
import type { NodeDenialReport } from '@/utils/member-connection/node-cooldown';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { MEMBER_RT_CONN_ID_RE } from '@/utils/tunnel/engine';

const MEMBER_AUTHZ_WINDOW_MS = 60_000;
const MOST_CONNECTIONS = 500;
const NO_CONNECTION = 'noid';

type FlushReason = 'node_changed' | 'window_rollover' | 'session_close';

export type ReportDeniedNode = (nodeId: number, report: NodeDenialReport) => void;

interface Window {
  nodeId: number;
  startedAt: number;
  lastAt: number;
  lines: number;
  connections: Set<string>;
  isReported: boolean;
}

export const exitNodeId = (): number => getExitSnapshot()?.nodeId ?? 0;

/** Counts how often the service denies the member on the node in use, and reports that once a window. */
export function createDenialWindow(reportNode: ReportDeniedNode) {
  let current: Window | null = null;

  function report({ nodeId, lines, connections }: Window, reason: FlushReason | 'threshold_reached'): void {
    reportNode(nodeId, { deniedLines: lines, deniedConns: connections.size, reason });
  }

  function flushMemberAuthorizeWindow(reason: FlushReason): void {
    const ended = current;
    current = null;
    if (ended && !ended.isReported) report(ended, reason);
  }

  return {
    flushMemberAuthorizeWindow,

    observeMemberAuthorizeOutcome(line: string): void {
      const now = Date.now();
      const nodeId = exitNodeId();
      if (current && current.nodeId !== nodeId) flushMemberAuthorizeWindow('node_changed');
      if (current && now - current.startedAt >= MEMBER_AUTHZ_WINDOW_MS) flushMemberAuthorizeWindow('window_rollover');
      current ??= { nodeId, startedAt: now, lastAt: now, lines: 0, connections: new Set(), isReported: false };
      current.lastAt = now;
      current.lines += 1;
      const connection = MEMBER_RT_CONN_ID_RE.exec(line)?.[1] ?? NO_CONNECTION;
      if (current.connections.size < MOST_CONNECTIONS) current.connections.add(connection);

      if (current.isReported || nodeId <= 0 || current.lines < MEMBER_NODE_COOLDOWN_DENIED_FLOOR) return;
      current.isReported = true;
      report(current, 'threshold_reached');
    },

    deniedLines: (): number => current?.lines ?? 0,
    getMemberAuthzLastDeniedAtMs: (): number => current?.lastAt ?? 0,
  };
}
