import type { MemberOpenRoad } from '@/utils/member-connection/open';
import type { RoutingModeSource } from '@/utils/routing/mode';

export type RebuildKind = 'switch' | 'refresh' | 'heal' | 'reconnect';

interface Road {
  /** What runs meanwhile; a connect has `isVpnBusy` for that. */
  kind: RebuildKind | null;
  open: MemberOpenRoad;
  modeSource: RoutingModeSource;
}

/** Every way by which a member's tunnel comes up. */
export const ROADS = {
  /** connect/: a tap, or an automatic recovery. */
  first_connect: {
    kind: null,
    modeSource: 'first_connect',
    open: {
      origin: 'first_connect',
      reapTag: 'first_connect_cancelled_post_open',
      rollbackTag: 'open_rollback',
      resetsStack: true,
    },
  },
} as const satisfies Record<string, Road>;

export type RoadName = keyof typeof ROADS;
