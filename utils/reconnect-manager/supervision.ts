import { systemClock } from '@/utils/common/clock';
import { guarded } from '@/utils/common/guarded';
import { createTimerSlot } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { announceState } from './announce-state';
import { keep, shownNode, type Kept, type ReconnectResult } from './kept';
import { MAX_ATTEMPTS, RECONNECTING_WATCHDOG_MIN_REARM_MS, RECONNECTING_WATCHDOG_MS } from './limits';
import type { NativeAliveSnapshot } from './native-service';
import { createRotation } from './rotation';
import { createUrltestReevaluation } from './urltest-reevaluation';
import { Tally } from './tally';
import { isTunnelTaken } from './tunnel-taken';
import type { ReconnectCallbacks, ReconnectState, ReconnectTrigger, SupervisedTunnel } from './types';

interface Owner {
  callbacks(): ReconnectCallbacks;
  onRotationDue(): void;
  stop(): void;
}

/** The state of one supervised tunnel, from `start` to `stop` or the next `start`. */
export class Supervision {
  readonly kept: Readonly<Kept>;
  readonly downNodes: Set<number>;
  readonly tally = new Tally();
  reconnectChurnCount = 0;
  isReemitting = false;

  lastKnownExitIp: string | null = null;
  lastNetworkType: string | null = null;
  nativeAlive: NativeAliveSnapshot | null = null;
  /** What the last check was begun for. */
  checksFor: ReconnectTrigger | null = null;

  readonly rotation;
  readonly reevaluation = createUrltestReevaluation();
  /** Also while the attempt runs: until something clears it, the episode needs nobody to take it over. */
  hasScheduledAttempt = false;

  private unprovenTunnel: ReconnectResult | null = null;
  private forceFullReconnectExcludeNodeId: number | null = null;
  private currentState: ReconnectState;
  private isOver = false;
  /** Where the tunnel's trouble stands, until it has been found working. A check in between does not end it. */
  private trouble: 'reconnecting' | 'failed' | null = null;
  private reconnectingStartedAt = 0;
  private operation = new AbortController();
  private readonly reconnectTimer = createTimerSlot(systemClock);
  private readonly watchdog = createTimerSlot(systemClock);

  constructor(
    tunnel: SupervisedTunnel,
    private readonly owner: Owner,
    replaced: Supervision | null,
  ) {
    this.kept = keep(tunnel);
    this.rotation = createRotation(tunnel.rotationPolicy ?? null, owner.onRotationDue);
    this.currentState = replaced?.state ?? 'idle';
    this.downNodes = replaced?.downNodes ?? new Set();
  }

  get state(): ReconnectState {
    return this.currentState;
  }

  /** What the engine runs in place of the kept tunnel, until a check has proven it. */
  get unproven(): ReconnectResult | null {
    return this.unprovenTunnel;
  }

  /** The engine has been opened: on this tunnel, or on the kept one. */
  noteOpened(unproven: ReconnectResult | null): void {
    this.unprovenTunnel = unproven;
  }

  /** The engine runs this tunnel, and it is the one to keep up. */
  keepTunnel(change: Partial<Kept>): void {
    this.changeKept(change);
    this.unprovenTunnel = null;
  }

  /** For the next time that the kept tunnel is opened. */
  changeKept(change: Partial<Kept>): void {
    Object.assign(this.kept, change);
  }

  /** The next attempt goes to another node, whatever its number. */
  forceNodeSwitch(): void {
    this.forceFullReconnectExcludeNodeId = this.kept.nodeId;
  }

  /** The node to leave, told once; null when the attempt's number decides. */
  takeForcedNodeSwitch(): number | null {
    const excludeNodeId = this.forceFullReconnectExcludeNodeId;
    this.forceFullReconnectExcludeNodeId = null;
    return excludeNodeId;
  }

  get hasEnded(): boolean {
    return this.isOver;
  }

  /** Aborts when newer work, the watchdog or the end takes over. */
  get generation(): AbortSignal {
    return this.operation.signal;
  }

  /** Ends whatever runs or waits: it stops at its next fence. Nothing begins while somebody else has the tunnel. */
  nextGeneration(): void {
    this.operation.abort();
    if (!this.isOver && !isTunnelTaken()) this.operation = new AbortController();
    this.clearReconnectTimer();
  }

  /** Leaves nothing running. From here on the only change of state is to "idle". */
  dispose(): void {
    this.isOver = true;
    this.nextGeneration();
    this.rotation.clear();
    this.watchdog.clear();
  }

  stop(): void {
    if (!this.isOver) this.owner.stop();
  }

  tell(call: (callbacks: ReconnectCallbacks) => void): void {
    guarded(() => call(this.owner.callbacks()));
  }

  setState(state: ReconnectState, trigger?: ReconnectTrigger): void {
    const from = this.currentState;
    if (state === from || (this.isOver && state !== 'idle')) return;
    this.currentState = state;
    if (state === 'reconnecting' || state === 'failed') this.trouble = state;
    this.reconnectingStartedAt = state === 'reconnecting' ? Date.now() : 0;
    if (state === 'reconnecting') this.armReconnectingWatchdog();
    else this.watchdog.clear();
    if (state !== 'connected') this.rotation.clear();

    announceState({ from, to: state, trigger, nodeId: this.kept.nodeId, networkType: this.lastNetworkType });
    if (state === 'connected') this.reevaluation.drain();
    this.tell((to) => to.onStateChange?.(state, trigger, this.tally.attemptCount));
  }

  scheduleRotation(): void {
    if (this.currentState === 'connected' && !this.isOver) this.rotation.schedule();
  }

  /** The tunnel has been found working. `isNew` when it was opened anew outside an episode. */
  setConnected(trigger: ReconnectTrigger | undefined, { isNew = false } = {}): void {
    const isRestored = isNew || this.trouble !== null;
    this.trouble = null;
    this.tally.clear();
    this.clearReconnectTimer();
    this.setState('connected', trigger);
    this.scheduleRotation();
    if (isRestored && !this.isOver) this.tell((to) => to.onTunnelRestored?.(shownNode(this.kept)));
  }

  tellReloaded(): void {
    if (!this.isOver) this.tell((to) => to.onTunnelReloaded?.(shownNode(this.kept)));
  }

  /** Takes back the "detecting" of a check that leads to nothing. */
  leaveDetecting(trigger?: ReconnectTrigger): void {
    if (this.currentState !== 'detecting') return;
    this.setState(this.trouble ?? 'connected', trigger);
    this.scheduleRotation();
  }

  setReconnectTimer(delayMs: number, attempt: () => void): void {
    if (this.isOver) return;
    this.hasScheduledAttempt = true;
    this.reconnectTimer.set(delayMs, attempt);
  }

  clearReconnectTimer(): void {
    this.hasScheduledAttempt = false;
    this.reconnectTimer.clear();
  }

  get reconnectingForMs(): number {
    return this.reconnectingStartedAt === 0 ? 0 : Date.now() - this.reconnectingStartedAt;
  }

  /** Bounds the whole episode, over all its attempts. */
  armReconnectingWatchdog(): void {
    if (this.currentState !== 'reconnecting' || this.isOver) return;
    const delayMs = Math.max(RECONNECTING_WATCHDOG_MS - this.reconnectingForMs, RECONNECTING_WATCHDOG_MIN_REARM_MS);
    this.watchdog.set(delayMs, () => this.triggerReconnectingWatchdogEscape('attempt_hang'));
  }

  triggerReconnectingWatchdogEscape(escapeKind: 'attempt_hang' | 'resume_orphan'): void {
    const elapsedMs = this.reconnectingForMs;
    const { attemptCount } = this.tally;
    fireMarker('sprint54-reconnecting-watchdog-escape', {
      wall_clock_since_reconnecting_ms: elapsedMs,
      escape_kind: escapeKind,
      transitioned_to: 'failed',
      attempt_count: attemptCount,
      max_attempts: MAX_ATTEMPTS,
    });
    logApp('warn', '[ReconnectManager] reconnecting watchdog escape → failed', {
      wallClockSinceReconnectingMs: elapsedMs,
      escapeKind,
      attemptCount,
    });
    this.nextGeneration();
    this.setState('failed', 'app_foreground');
    const message = `重連逾時：reconnecting 停留 ${Math.round(elapsedMs / 1_000)}s 未完成`;
    this.tell((to) => to.onReconnectFailed?.(attemptCount, message));
  }
}
