import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import type { PreflightDiagnosticResult } from '@/utils/preflight-diagnostic';
import type { RoadName } from './rebuild/roads';

/** A member's tunnel that has just come up, by whichever road. */
export interface OpenedTunnel extends BuiltMemberProfile {
  road: RoadName;
  /** Names the occasion in logs, such as "switch_manual" or "refresh_renewal", and decides nothing. */
  reason: string;
  /** The node that was asked for; null left the choice to the service. */
  askedNodeId: number | null;
  /** The node that a switch has left. */
  fromNodeId?: number | null;
  /** A refresh on the same node, but with another way out for some sites, and so with another address. */
  hasOtherExit?: boolean;
  /** The member asked for it with a tap. */
  isByMember?: boolean;
  attemptId?: string;
  openStartedAtMs: number;
  /** How the network stood before the tunnel. */
  preflightPrePromise?: Promise<PreflightDiagnosticResult | null>;
}

/** What is announced to whichever story cares. */
interface News {
  /** A connect has its profile, and opens next. */
  sessionBegins: { attemptId: string };
  opened: OpenedTunnel;
  /** The engine was asked, and has a tunnel. */
  found: void;
  /** A tunnel that the dashboard did not open is looked after from now on. */
  adopted: { nodeId: number | null };
  rebuildBegan: { road: RoadName | 'close' };
  /** Nothing has the tunnel in hand any more. It is kept when it is up, old or new, and nobody has stopped it. */
  rebuildEnded: { road: RoadName | 'close' | 'test'; isKept: boolean };
  /** The node has turned a connection away. */
  denied: void;
  /** The running tunnel's ticket has ended, and a new one could not be had. */
  ticketMissing: void;
  /** A rebuild has given up, and what is left of the tunnel is taken down next. It is wanted back on this node. */
  lost: { nodeId: number | null; error: unknown };
  /** The tunnel is still up: the stop may fail. */
  stopRequested: void;
  /** The tunnel may still be up, and gets back what looks after it. */
  closeFailed: void;
  /** A terminal close ends the connection for good; after any other one its caller opens again. */
  closed: { reason: string; isTerminal: boolean };

  /** A screen draws the dashboard from now on. */
  shown: void;
  /** No screen does; the tunnel and what looks after it go on. */
  hidden: void;
  focus: void;
  blur: void;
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
