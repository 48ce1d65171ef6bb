import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import type { RoadName } from './rebuild/roads';

/** A member's tunnel that has just come up, by whichever road. */
export interface OpenedTunnel
  extends Pick<BuiltMemberProfile, 'nodeId' | 'ticketExpiresAt' | 'refreshBeforeMs' | 'routingMode'> {
  road: RoadName;
  /** Names the occasion in logs, such as "switch_manual" or "refresh_renewal". */
  reason: string;
  /** The node of the tunnel before; of a connect, the one that was asked for. */
  fromNodeId: number | null;
  /** The node that a switch was asked for. */
  askedNodeId?: number;
  /** The member asked for it with a tap. */
  isByMember?: boolean;
  attemptId?: string;
  openStartedAtMs?: number;
  /** How the network stood before the tunnel. */
  preflightPrePromise?: Promise<unknown>;
}

/** What is announced to whichever story cares. */
interface News {
  connectBegan: { isByMember: boolean };
  /** The connect has its profile, and opens next. */
  sessionBegins: { attemptId: string };
  /** However it went. */
  connectEnded: void;
  opened: OpenedTunnel;
  /** A sync has found a member's tunnel up; it may be one that this screen knows. */
  found: void;
  /** A tunnel that was up before this screen is looked after from now on. */
  adopted: { nodeId: number | null };
  rebuildBegan: { road: RoadName };
  /** Nothing holds the tunnel any more. */
  rebuildEnded: { road: RoadName | 'close' };
  /** The tunnel is still up: the stop may fail. */
  stopRequested: void;
  /** A terminal close ends the connection for good; after any other one its caller opens again. */
  closed: { reason: string; isTerminal: boolean };

  focus: void;
  appState: { state: string; wasActive: boolean };
  accountChanged: { account: number | null };
}

type Listener<Name extends keyof News> = (news: News[Name]) => void;

/** Listeners hear in the order in which their stories started. */
export function createEvents() {
  const listeners: { [Name in keyof News]?: Set<Listener<Name>> } = {};
  return {
    on<Name extends keyof News>(name: Name, listener: Listener<Name>): Stop {
      const heard: { [Key in Name]?: Set<Listener<Key>> } = listeners;
      const set = (heard[name] ??= new Set<Listener<Name>>()).add(listener);
      return () => void set.delete(listener);
    },

    announce<Name extends keyof News>(name: Name, ...[news]: News[Name] extends void ? [] : [News[Name]]): void {
      listeners[name]?.forEach((listener) => {
        try {
          listener(news as News[Name]);
        } catch (error) {
          // The other stories still count: one of them may have to renew the ticket.
          logApp('error', `[Dashboard] a listener of "${name}" failed`, error);
        }
      });
    },
  };
}

export type DashboardEvents = ReturnType<typeof createEvents>;
