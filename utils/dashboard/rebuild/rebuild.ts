import type { Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { isIsolatedTestInFlight } from '@/utils/diagnostics/isolated-test';
import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import { openMemberTunnel, type MemberOpenProgress } from '@/utils/member-connection/open';
import { cancelVpnProbes } from '@/utils/probes/scope';
import type { Store } from '@/utils/screen';
import { isTunnelGone, SURELY_GONE_MS } from '@/utils/tunnel/alive';
import { cancelRenewWake, openTimerWindow } from '@/utils/tunnel/timer-window';
import { claimTunnel, tunnelOpHolder } from '@/utils/tunnel/tunnel-op';
import type { DashboardEvents, OpenedTunnel } from '../events';
import type { DashboardHeld } from '../held';
import { selectedNodeId, type DashboardState } from '../state';
import { ROADS, type RoadName, type RunKind } from './roads';

/** Enough for every step to run out of its time while the phone sleeps. */
const TIMER_WINDOW_MS = 420_000;

/** A tunnel that is back by then has not been gone for the member. */
const SHORT_GAP_MS = 2_000;

export type StopReason = 'user_stop' | 'fail_open' | 'terminal_close' | 'superseded';

/** What only the story of a new tunnel can tell of it. */
export type TunnelStory = Omit<OpenedTunnel, keyof BuiltMemberProfile | 'road' | 'openStartedAtMs'>;

/** One that has the tunnel in hand. */
export interface Run {
  /** Ask it after every wait. A run that was stopped leaves the state alone: it belongs to whatever stopped it. */
  stoppedBy(): StopReason | null;
  /** Ends early for a run that was overtaken. */
  wait(ms: number): Promise<void>;
  /** Puts the profile into force by the run's road, and shows the tunnel; false when a stop overtook it. */
  open(built: BuiltMemberProfile, story: TunnelStory, progress?: MemberOpenProgress): Promise<boolean>;
  /** Whether the system has ended the tunnel that this run was to replace. That ends the run too, and is no failure of its own. */
  endIfGone(): Promise<boolean>;
  /** For a run that closes the old tunnel itself: call it right before. An open does so by itself. */
  noteEngineCall(): void;
  /** Always call it. */
  end(): void;
}

interface RunOptions {
  /** Names the run's timer window in logs; the road does otherwise. */
  reason?: string;
  /** Takes back what the run shows or holds. Called once: at its end, or as soon as another takes its place. */
  release?(): void;
}

interface Ground {
  store: Store<DashboardState>;
  held: DashboardHeld;
  events: DashboardEvents;
  clock: Clock;
}

const replacesTunnel = (road: RoadName | 'close'): boolean => road !== 'close' && road !== 'first_connect';

/** Knows what has the tunnel in hand. Ask `busy.ts` before a `begin`: the newest run takes the place of any other. */
export function createRebuild({ store, held, events, clock }: Ground) {
  let current: { isBuilding: boolean; release?(isStopped: boolean): void } | null = null;
  let changes = 0;
  /** Another app's VPN has taken the place of the tunnel, or the member has turned it off in the phone's settings. */
  let isRevoked = false;
  const away = createTimerSlot(clock);

  /** Take it before the first wait of anything that opens a tunnel, and ask it after every wait. */
  function watchForStop(): () => StopReason | null {
    const { sessionGeneration } = held;
    const claim = claimTunnel();
    return () => {
      if (held.sessionGeneration !== sessionGeneration) {
        return held.lastStopCause === 'user' ? 'user_stop' : 'fail_open';
      }
      return claim.isStopped() ? 'terminal_close' : null;
    };
  }

  /** Nobody else writes whether a tunnel is up. */
  function showTunnel(isVpnConnected: boolean, more: Partial<DashboardState> = {}): void {
    away.clear();
    isRevoked = false;
    store.set({ ...more, isVpnConnected, isTunnelAway: false });
  }

  /** There is no tunnel for the moment. Whether it comes back shows soon. */
  function noteAway(): void {
    if (!store.get().isVpnConnected || away.isSet()) return;
    away.set(SHORT_GAP_MS, () => store.set({ isTunnelAway: true }));
  }

  /** The stories put in place what looks after the tunnel. */
  function showOpened(tunnel: OpenedTunnel): void {
    showTunnel(true, { reconnectState: 'connected', retryCount: 0, memberConnectedNodeId: tunnel.nodeId });
    events.announce('opened', tunnel);
  }

  /** The tunnel cannot be vouched for any more. The member is shown so, and `close/` takes it down. */
  function giveUp(error: unknown): void {
    // The next connect goes there, whoever begins it, and the page of the lost connection says so.
    const nodeId = selectedNodeId(store.get()) ?? store.get().memberConnectedNodeId;
    showTunnel(false, { reconnectState: 'failed', memberConnectedNodeId: null, failedNodeId: nodeId });
    events.announce('lost', { nodeId, error });
  }

  /** The tunnel is down, whoever has ended it. All that belonged to it ends here. */
  function noteClosed(reason: string, isTerminal: boolean): void {
    showTunnel(false, {
      softValidationState: 'idle',
      connectedRegion: null,
      connectedNodeName: null,
      memberSwitchTarget: null,
      ...(isTerminal && { memberConnectedNodeId: null, reconnectState: 'idle' }),
    });
    cancelVpnProbes();
    cancelRenewWake(`close_${reason}`);
    events.announce('closed', { reason, isTerminal });
  }

  /** The tunnel has ended by itself. A run that was to replace it would bring up what the system has ended. */
  function noteFoundDown(isTerminal = true): void {
    const run = current && beginClose();
    noteClosed('found_down', isTerminal);
    run?.end();
  }

  /** Makes a run the one that has the tunnel in hand. */
  function take(road: RoadName | 'close', release?: (isStopped: boolean) => void) {
    // One that takes over from a run at the engine has no tunnel to leave alone.
    const isBuilding = replacesTunnel(road) && current?.isBuilding !== false;
    const own = { isBuilding, release };
    current?.release?.(true);
    current = own;
    changes += 1;
    store.set({ running: road === 'close' ? road : ROADS[road].kind });
    events.announce('rebuildBegan', { road });
    return {
      isNewest: () => current === own,
      isBuilding: () => own.isBuilding,
      noteEngineCall: () => void (own.isBuilding = false),
      end(isStopped: boolean): void {
        if (current !== own) return;
        current = null;
        changes += 1;
        release?.(isStopped);
        const { isVpnConnected, reconnectState } = store.get();
        const isKept = !isStopped && isVpnConnected;
        const rest = isKept ? 'connected' : 'idle';
        store.set({ running: null, ...(reconnectState === 'reconnecting' && { reconnectState: rest }) });
        events.announce('rebuildEnded', { road, isKept });
      },
    };
  }

  function begin(road: RoadName, { reason = road, release }: RunOptions = {}): Run {
    const fences = watchForStop();
    const pause = createTimerSlot(clock);
    let endWait: (() => void) | null = null;
    const { isNewest, isBuilding, noteEngineCall, end } = take(road, (isStopped) => {
      pause.clear();
      endWait?.();
      release?.();
      timerWindow.close(isStopped ? 'cancelled' : 'done');
    });
    // Timers stand still in the background. A run that stood still with them would keep every renewal out.
    const timerWindow = openTimerWindow(reason, TIMER_WINDOW_MS, () => ({
      inflightLatch: store.get().running === 'refresh',
      switchLatch: store.get().running !== null,
    }));

    const stoppedBy = (): StopReason | null => fences() ?? (isNewest() ? null : 'superseded');
    const isWanted = () => stoppedBy() === null;

    async function wait(ms: number): Promise<void> {
      if (!isNewest()) return;
      await new Promise<void>((resolve) => {
        endWait = resolve;
        pause.set(ms, resolve);
      });
    }

    /** Once a run has called the engine, a missing tunnel may be its own doing, unless the phone has told otherwise. */
    const isTakenAway = async (): Promise<boolean> =>
      replacesTunnel(road) && (await isTunnelGone(clock)) && (isBuilding() || isRevoked);

    async function endIfGone(): Promise<boolean> {
      if (!(await isTakenAway())) return false;
      await wait(SURELY_GONE_MS);
      if (!(await isTakenAway()) || !isWanted()) return false;
      noteFoundDown();
      return true;
    }

    async function open(built: BuiltMemberProfile, story: TunnelStory, progress?: MemberOpenProgress): Promise<boolean> {
      const openStartedAtMs = clock.now();
      const onStep: MemberOpenProgress['onStep'] = (step) => {
        noteEngineCall();
        if (step === 'open') noteAway();
        progress?.onStep?.(step);
      };
      const onProfileSet = () => {
        held.loadedNodeId = built.nodeId;
        progress?.onProfileSet?.();
      };
      const hooks = { ...progress, beforeStep: endIfGone, onStep, onProfileSet };
      const result = await openMemberTunnel(built, ROADS[road].open, isWanted, hooks).catch(async (error: unknown) => {
        if (await endIfGone()) return 'cancelled';
        throw error;
      });
      if (result === 'cancelled' || !isWanted()) return false;
      showOpened({ ...built, ...story, road, openStartedAtMs });
      return true;
    }

    return { stoppedBy, wait, open, endIfGone, noteEngineCall, end: () => end(!isWanted()) };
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
    showTunnel,
    noteAway,
    noteRevoked: (): void => void (isRevoked = true),
    giveUp,
    noteClosed,
    noteFoundDown,
    /** The protocol test is not the dashboard's own, and keeps every run of it away all the same. */
    running: (): RunKind | null => store.get().running ?? (isIsolatedTestInFlight() ? 'test' : null),
    /** The run still gets its profile, and nobody is at the engine: a run that was overtaken may still be opening. */
    isBuilding: (): boolean => current?.isBuilding === true && !tunnelOpHolder(),
    /** Moves whenever a run begins or ends: what the engine said before that is about the past. */
    changes: (): number => changes,
  };
}

export type Rebuild = ReturnType<typeof createRebuild>;
