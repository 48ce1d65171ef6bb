import { currentAppState } from '@/platform/app-state';
import { guarded } from '@/utils/common/guarded';
import { announceState } from './announce-state';
import { Episode } from './episode';
import { keep, shownNode, type Kept, type ReconnectResult } from './kept';
import type { NativeAliveSnapshot } from './native-service';
import { createRotation } from './rotation';
import { createUrltestReevaluation } from './urltest-reevaluation';
import type { ReconnectCallbacks, ReconnectState, ReconnectTrigger, SupervisedTunnel } from './types';
import { createWatchdog } from './watchdog';

interface Owner {
  callbacks(): ReconnectCallbacks;
  onRotationDue(): void;
  stop(): void;
}

/** One supervised tunnel, from `start` to `stop` or the next `start`. */
export class Supervision {
  readonly kept: Readonly<Kept>;
  readonly episode: Episode;
  readonly watchdog;
  readonly rotation;
  readonly reevaluation = createUrltestReevaluation();
  readonly downNodes: Set<number>;

  // Each is written by the one file that finds it out.
  isReemitting = false;
  lastKnownExitIp: string | null = null;
  lastNetworkType: string | null = null;
  nativeAlive: NativeAliveSnapshot | null = null;

  private unprovenTunnel: ReconnectResult | null = null;
  private forceFullReconnectExcludeNodeId: number | null = null;

  constructor(
    tunnel: SupervisedTunnel,
    private readonly owner: Owner,
    replaced: Supervision | null,
  ) {
    this.kept = keep(tunnel);
    this.downNodes = replaced?.downNodes ?? new Set();
    this.rotation = createRotation(tunnel.rotationPolicy ?? null, owner.onRotationDue);
    this.episode = new Episode(replaced?.state ?? 'idle', (...change) => this.followState(...change));
    this.watchdog = createWatchdog(this.episode, (...outcome) => this.tell((to) => to.onReconnectFailed?.(...outcome)));
  }

  get state(): ReconnectState {
    return this.episode.state;
  }

  get hasEnded(): boolean {
    return this.episode.hasEnded;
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

  /** The tunnel has been found working. `isNew` when it was opened anew outside an episode. */
  setConnected(trigger: ReconnectTrigger | undefined, { isNew = false } = {}): void {
    const isRestored = this.episode.settle(trigger) || isNew;
    this.scheduleRotation();
    if (isRestored && !this.hasEnded) this.tell((to) => to.onTunnelRestored?.(shownNode(this.kept)));
  }

  /** Takes back the "detecting" of a check that leads to nothing. */
  leaveDetecting(trigger?: ReconnectTrigger): void {
    if (this.state !== 'detecting') return;
    this.episode.leaveCheck(trigger);
    this.scheduleRotation();
  }

  /** In a pocket its timer would stand still, and fire whenever the phone wakes for something else. */
  scheduleRotation(): void {
    if (this.state === 'connected' && !this.hasEnded && currentAppState() === 'active') this.rotation.schedule();
  }

  tell(call: (callbacks: ReconnectCallbacks) => void): void {
    guarded(() => call(this.owner.callbacks()));
  }

  tellReloaded(): void {
    if (!this.hasEnded) this.tell((to) => to.onTunnelReloaded?.(shownNode(this.kept)));
  }

  /** Leaves nothing running. */
  dispose(): void {
    this.episode.end();
    this.rotation.clear();
    this.watchdog.clear();
  }

  stop(): void {
    if (!this.hasEnded) this.owner.stop();
  }

  private followState(from: ReconnectState, to: ReconnectState, trigger?: ReconnectTrigger): void {
    this.watchdog.arm();
    if (to !== 'connected') this.rotation.clear();
    announceState({ from, to, trigger, nodeId: this.kept.nodeId, networkType: this.lastNetworkType });
    if (to === 'connected') this.reevaluation.drain();
    this.tell((callbacks) => callbacks.onStateChange?.(to, trigger, this.episode.tally.attemptCount));
  }
}
