import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import { openMemberTunnel, type MemberOpenProgress } from '@/utils/member-connection/open';
import type { Store } from '@/utils/screen';
import { isIsolatedTestInFlight } from '@/utils/diagnostics/isolated-test';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { openTimerWindow } from '@/utils/tunnel/timer-window';
import { getLastTerminalCloseSeq } from '@/utils/tunnel/tunnel-op';
import type { DashboardEvents, OpenedTunnel } from '../events';
import type { DashboardHeld } from '../held';
import { takeCharge, tellTunnelLeftBehind } from '../screens';
import type { DashboardState } from '../state';
import { ROADS, type RebuildKind, type RebuildRoad } from './roads';

/** Enough for every step to run out of its time while the phone sleeps. */
const TIMER_WINDOW_MS = 420_000;

export type StopReason = 'user_stop' | 'fail_open' | 'terminal_close' | 'lost_screen' | 'superseded';

/** A tunnel outlives its screen: of all that stops a run, only a lost screen leaves the tunnel wanted. */
export const isTunnelWanted = (stop: StopReason | null): boolean => stop === null || stop === 'lost_screen';

export interface RebuildRun {
  /** Ask it after every wait. A run that was stopped leaves the state alone: it belongs to whatever stopped it. */
  stoppedBy(): StopReason | null;
  /** Puts the profile into force by the run's road; false when a stop overtook it. */
  open(built: BuiltMemberProfile, progress?: MemberOpenProgress): Promise<boolean>;
  /** Always call it. */
  end(): void;
}

interface RunOptions {
  /** Names the run's timer window in logs; the road does otherwise. */
  reason?: string;
  /** Takes back what the run shows or holds. Called once: at its end, or as soon as a close takes its place. */
  release?(): void;
  /** A further way in which the run may lose its screen. */
  hasLostScreen?(): boolean;
}

interface Ground {
  store: Store<DashboardState>;
  held: DashboardHeld;
  events: DashboardEvents;
}

/** Knows what has the tunnel in hand. Ask `busy.ts` before a `begin`: the newest run takes the place of any other. */
export function createRebuild({ store, held, events }: Ground) {
  let current: { kind: RebuildKind; release?(isStopped: boolean): void } | null = null;
  let changes = 0;

  /** Take it before the first wait of anything that opens a tunnel, and ask it after every wait. */
  function watchForStop(): () => StopReason | null {
    const { sessionGeneration, mountSeq } = held;
    const closes = getLastTerminalCloseSeq();
    return () => {
      if (held.sessionGeneration !== sessionGeneration) {
        return held.lastStopCause === 'user' ? 'user_stop' : 'fail_open';
      }
      if (getLastTerminalCloseSeq() !== closes) return 'terminal_close';
      return held.isMounted && held.mountSeq === mountSeq ? null : 'lost_screen';
    };
  }

  /** Shows a tunnel that has come up; the stories then put in place what looks after it. */
  function settle(tunnel: OpenedTunnel): void {
    const { nodeId } = tunnel;
    // A screen that has closed arms nothing: the next one takes the tunnel over, and finds its node here.
    recordExitSnapshot({ nodeId });
    if (!held.isMounted) return tellTunnelLeftBehind();
    takeCharge(held);
    store.set({ isVpnConnected: true, reconnectState: 'connected', retryCount: 0, memberConnectedNodeId: nodeId });
    events.announce('opened', tunnel);
  }

  /** The tunnel cannot be vouched for any more. The member is shown so, and `close/` takes it down. */
  function giveUp(): void {
    store.set({ isVpnConnected: false, reconnectState: 'failed', memberConnectedNodeId: null });
    events.announce('lost');
  }

  /** Makes a run the one that has the tunnel in hand. */
  function take(road: RebuildRoad | 'close', release?: (isStopped: boolean) => void) {
    const own = { kind: road === 'close' ? road : ROADS[road].kind, release };
    current?.release?.(true);
    current = own;
    changes += 1;
    events.announce('rebuildBegan', { road });
    return {
      isNewest: () => current === own,
      end(isStopped: boolean): void {
        if (!held.isMounted) tellTunnelLeftBehind();
        if (current !== own) return;
        current = null;
        changes += 1;
        release?.(isStopped);
        const isKept = !isStopped && store.get().isVpnConnected;
        if (store.get().reconnectState === 'reconnecting') store.set({ reconnectState: isKept ? 'connected' : 'idle' });
        events.announce('rebuildEnded', { road, isKept });
      },
    };
  }

  function begin(road: RebuildRoad, { reason = road, release, hasLostScreen }: RunOptions = {}): RebuildRun {
    const fences = watchForStop();
    const { isNewest, end } = take(road, (isStopped) => {
      release?.();
      timerWindow.close(isStopped ? 'cancelled' : 'done');
    });
    // Timers stand still in the background. A run that stood still with them would keep every renewal out.
    const timerWindow = openTimerWindow(reason, TIMER_WINDOW_MS, () => ({
      inflightLatch: current?.kind === 'refresh',
      switchLatch: current !== null,
    }));

    function stoppedBy(): StopReason | null {
      const stop = fences() ?? (hasLostScreen?.() ? 'lost_screen' : null);
      return !isNewest() && isTunnelWanted(stop) ? 'superseded' : stop;
    }

    async function open(built: BuiltMemberProfile, progress: MemberOpenProgress = {}): Promise<boolean> {
      let hasEntered = false;
      // Once the engine has been touched, a run without a screen goes on, or it would leave half a tunnel.
      const isWanted = () => (hasEntered ? isTunnelWanted(stoppedBy()) : stoppedBy() === null);
      const onStep: MemberOpenProgress['onStep'] = (step) => {
        hasEntered = true;
        progress.onStep?.(step);
      };
      const result = await openMemberTunnel(built, ROADS[road].open, isWanted, { ...progress, onStep });
      return result === 'opened' && isWanted();
    }

    return { stoppedBy, open, end: () => end(stoppedBy() !== null) };
  }

  /** A close waits for nobody: whatever runs lets go at once, and finds itself stopped after its next wait. */
  function beginClose() {
    const { isNewest, end } = take('close');
    return { isNewest, end: () => end(true) };
  }

  return {
    watchForStop,
    begin,
    beginClose,
    settle,
    giveUp,
    /** The protocol test is not the dashboard's own, and keeps every run of it away all the same. */
    running: (): RebuildKind | null => current?.kind ?? (isIsolatedTestInFlight() ? 'test' : null),
    /** Moves whenever a run begins or ends: what the engine said before that is about the past. */
    changes: (): number => changes,
  };
}

export type Rebuild = ReturnType<typeof createRebuild>;
