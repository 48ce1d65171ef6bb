import { MEMBER_NODE_COOLDOWN_DENIED_FLOOR } from '@/settings/node-cooldown';
import { systemClock, type Clock } from '@/utils/common/clock';
import { fireMarker } from '@/utils/fire-marker';
import { keepCooldowns } from './kept';
import { MAX_COOLED_NODES, MEMBER_NODE_COOLDOWN_MS, type CooldownTable } from './stored';

export const NODE_DEGRADED_KEYWORD = 'NODE_DEGRADED';

/** What the engine counted in one window of its log. */
export interface NodeDenialReport {
  deniedLines: number;
  deniedConns: number;
  /** Why the window ended. */
  reason: string;
}

type Observer = (nodeId: number) => void;

/** Remembers the nodes that lately denied this member or carried nothing for him, so that others are tried first. */
export function createNodeCooldown(clock: Clock = systemClock) {
  const table: CooldownTable = new Map();
  const { write, ...kept } = keepCooldowns(table, clock);
  let observer: Observer | null = null;

  function dropOldest(): void {
    const [oldest] = [...table].sort(([, a], [, b]) => a.cooledAt - b.cooledAt);
    if (oldest) table.delete(oldest[0]);
  }

  function getCooledMemberNodeIds(now = clock.now()): number[] {
    const expired = [...table].filter(([, { cooledAt }]) => now - cooledAt >= MEMBER_NODE_COOLDOWN_MS);
    expired.forEach(([nodeId]) => table.delete(nodeId));
    if (expired.length > 0) write();
    return [...table.keys()];
  }

  /** Leaves the cooled nodes out; when all are cooled, it keeps the one that has cooled the longest. */
  function filterCooledMemberNodes<Node extends { nodeId: number }>(nodes: readonly Node[], now = clock.now()) {
    const cooled = new Set(getCooledMemberNodeIds(now));
    const fresh = nodes.filter(({ nodeId }) => !cooled.has(nodeId));
    const skipped = nodes.map(({ nodeId }) => nodeId).filter((nodeId) => cooled.has(nodeId));
    const bailout = fresh.length === 0 && nodes.length > 0;
    if (!bailout) return { nodes: fresh, skipped, bailout };
    const cooledAt = ({ nodeId }: Node) => table.get(nodeId)?.cooledAt ?? 0;
    const longest = nodes.reduce((first, node) => (cooledAt(node) < cooledAt(first) ? node : first));
    return { nodes: [longest], skipped, bailout };
  }

  function cool(nodeId: number, { deniedLines, deniedConns, reason }: NodeDenialReport, cooledAt: number): void {
    const before = table.get(nodeId);
    table.set(nodeId, { cooledAt, deniedLines });
    while (table.size > MAX_COOLED_NODES) dropOldest();
    write();
    if (before && cooledAt - before.cooledAt < MEMBER_NODE_COOLDOWN_MS) return;
    fireMarker('vpn316-member-node-cooldown', {
      keyword: NODE_DEGRADED_KEYWORD,
      action: 'entered',
      winner_node: nodeId,
      denied_lines: deniedLines,
      denied_conns: deniedConns,
      flush_reason: reason,
      cooled_count: table.size,
    });
  }

  return {
    ...kept,
    getCooledMemberNodeIds,
    filterCooledMemberNodes,

    /** The nodes to pick from by distance: those that are not cooled, or all when every one is. */
    smartPickCandidates<Node extends { nodeId: number }>(nodes: readonly Node[], now = clock.now()) {
      const { nodes: fresh, skipped: excluded, bailout: allCooled } = filterCooledMemberNodes(nodes, now);
      return { nodes: allCooled ? nodes : fresh, excluded, allCooled };
    },

    recordMemberNodeDenied(nodeId: number, report: NodeDenialReport, cooledAt = clock.now()): void {
      const { deniedLines } = report;
      const isEnough = Number.isFinite(deniedLines) && deniedLines >= MEMBER_NODE_COOLDOWN_DENIED_FLOOR;
      if (!isEnough || !Number.isFinite(nodeId) || nodeId <= 0) return;
      cool(nodeId, report, cooledAt);
      try {
        observer?.(nodeId);
      } catch {
        // The cooldown holds whatever becomes of its observer.
      }
    },

    /** No new tunnel has got any traffic through the node. */
    coolUnhealedMemberNode: (nodeId: number): void =>
      cool(nodeId, { deniedLines: 0, deniedConns: 0, reason: 'unhealed' }, clock.now()),

    /** Forgets the cooldowns of this run; their stored copy stays until the next change. */
    resetMemberNodeCooldown: (): void => table.clear(),

    setMemberNodeCooldownObserver(next: Observer): void {
      observer = next;
    },
    clearMemberNodeCooldownObserver(own: Observer): void {
      if (observer === own) observer = null;
    },
  };
}

export const {
  getCooledMemberNodeIds,
  filterCooledMemberNodes,
  smartPickCandidates,
  recordMemberNodeDenied,
  coolUnhealedMemberNode,
  hydrateMemberNodeCooldown,
  clearMemberNodeCooldownForLogout,
  resetMemberNodeCooldown,
  setMemberNodeCooldownObserver,
  clearMemberNodeCooldownObserver,
} = createNodeCooldown();
