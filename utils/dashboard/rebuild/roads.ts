import type { MemberOpenRoad } from '@/utils/member-connection/open';
import type { RoutingModeSource } from '@/utils/routing/mode';

export type RunKind = 'connect' | 'switch' | 'refresh' | 'heal' | 'reconnect' | 'close' | 'test';

interface Road {
  kind: RunKind;
  open: MemberOpenRoad;
  modeSource: RoutingModeSource;
}

/** A new profile takes the place of a running tunnel's. Once it is loaded, the old tunnel cannot be kept. */
const inPlace = (origin: MemberOpenRoad['origin'], tag: string): MemberOpenRoad => ({
  origin,
  cancelTag: `${tag}_cancelled`,
  reapTag: `${tag}_cancelled_post_open`,
  rollbackTag: `${tag}_rollback`,
  limitsSteps: true,
  resetsStack: true,
});

/** Every way by which a member's tunnel comes up, each with the story that takes it. */
export const ROADS = {
  /** connect/: a tap, or an automatic recovery. */
  first_connect: {
    kind: 'connect',
    modeSource: 'first_connect',
    open: {
      origin: 'first_connect',
      reapTag: 'first_connect_cancelled_post_open',
      rollbackTag: 'open_rollback',
      resetsStack: true,
    },
  },

  /** ticket/: the ticket is about to end, has ended or was turned away, the plan has changed, or the egress legs are dead. */
  ticket_refresh: { kind: 'refresh', modeSource: 'renewal', open: inPlace('ticket_refresh', 'member_ticket_refresh') },

  /** switch/: the member chose another node, or content keeps failing on this one. */
  node_switch: { kind: 'switch', modeSource: 'node_switch', open: inPlace('node_switch', 'member_switch') },

  /** switch/: the member chose the other routing mode. */
  mode_switch: { kind: 'switch', modeSource: 'mode_switch', open: inPlace('mode_switch', 'member_switch') },

  /** heal/: the self-check found that no TCP gets through. The tunnel is closed first. */
  self_heal: {
    kind: 'heal',
    modeSource: 'reconnect',
    open: { ...inPlace('self_heal', 'vpn413_self_heal'), cancelTag: undefined },
  },

  /** recover/: the phone changed between Wi-Fi and cellular. A failed open needs no close: the next try loads its own profile. */
  net_reconnect: {
    kind: 'reconnect',
    modeSource: 'reconnect',
    open: { origin: 'net_reconnect', reapTag: 'member_reconnect_reaped_post_open' },
  },
} as const satisfies Record<string, Road>;

export type RoadName = keyof typeof ROADS;

export const isSwitch = (road: RoadName | 'close'): boolean => road !== 'close' && ROADS[road].kind === 'switch';
