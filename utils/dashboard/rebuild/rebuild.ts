import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { getLastTerminalCloseSeq } from '@/utils/tunnel/tunnel-op';
import type { DashboardEvents, OpenedTunnel } from '../events';
import type { DashboardHeld } from '../held';
import { takeCharge } from '../screens';
import type { DashboardState } from '../state';
import type { Store } from '../store';
import type { RebuildKind } from './roads';

export type StopReason = 'user_stop' | 'fail_open' | 'terminal_close' | 'lost_screen';

interface Ground {
  store: Store<DashboardState>;
  held: DashboardHeld;
  events: DashboardEvents;
}

/** Knows what has the tunnel in hand, and keeps everything else off it. */
export function createRebuild({ store, held, events }: Ground) {
  let current: { kind: RebuildKind } | null = null;

  /** Take it before the first wait of anything that opens a tunnel, and ask it after every wait. */
  function watchForStop(): () => StopReason | null {
    const { sessionGeneration, mountSeq } = held;
    const closes = getLastTerminalCloseSeq();
    return () => {
      if (held.sessionGeneration !== sessionGeneration) return held.lastStopCause === 'user' ? 'user_stop' : 'fail_open';
      if (getLastTerminalCloseSeq() !== closes) return 'terminal_close';
      return held.isMounted && held.mountSeq === mountSeq ? null : 'lost_screen';
    };
  }

  return {
    watchForStop,
    running: (): RebuildKind | null => current?.kind ?? null,

    begin(kind: RebuildKind) {
      current = { kind };
      return {
        end(): void {
          current = null;
          events.announce('rebuildEnded', { road: 'close' });
        },
      };
    },

    /** Shows a tunnel that has come up; the stories then put in place what looks after it. */
    settle(tunnel: OpenedTunnel): void {
      const { nodeId } = tunnel;
      // A screen that has closed arms nothing: the next one takes the tunnel over, and finds its node here.
      recordExitSnapshot({ nodeId });
      if (!held.isMounted) return;
      takeCharge(held);
      store.set({ isVpnConnected: true, reconnectState: 'connected', memberConnectedNodeId: nodeId });
      events.announce('opened', tunnel);
    },
  };
}

export type Rebuild = ReturnType<typeof createRebuild>;
