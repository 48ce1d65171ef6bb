import { captivePortalState } from '@/utils/captive-portal';
import { stopAll, type Stop } from '@/utils/common/timers';
import { dnsDeathWatcher } from '@/utils/dns-death';
import { runCarrierInfoProbeAndLog } from '@/utils/telemetry/carrier';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { runColdStartProbe } from './cold-start';
import { shownNode } from './kept';
import { createLegFailureWatch } from './leg-failures';
import { QUICK_RECONNECT_THRESHOLD } from './limits';
import { unbindProcessFromNetwork } from './process-binding';
import { reemitProfileAndReload } from './rebuild/reemit';
import { Supervision } from './supervision';
import { isTunnelTaken } from './tunnel-taken';
import { escalateToNodeSwitch, handleTrigger, reconnectNow } from './triggers';
import type {
  CaptiveResume,
  EngineProfile,
  LegFailKind,
  ReconnectCallbacks,
  ReconnectState,
  ReemitResult,
  ReemitWish,
  SupervisedNode,
  SupervisedTunnel,
} from './types';
import { subscribeAppState } from './watch/app-state';
import { subscribeEngineEvents } from './watch/engine-events';
import { subscribeHeartbeat } from './watch/heartbeat';
import { subscribeNetInfo } from './watch/network';
import { subscribeTunnelTaken } from './watch/tunnel-taken';

const NETWORK_HANDOVER_BANNER_GRACE_MS = 8_000;
const DNS_DEATH_RECONNECT_GAP_MS = 60_000;
const DNS_DEATH_STATES: readonly ReconnectState[] = ['connected', 'suspended', 'failed'];

/**
 * Keeps up the tunnel of a brand without member sign-in. `watch/` hears what may have broken it, `check/` finds
 * out, `attempt/` counts and spaces the reconnects, and `rebuild/` brings a tunnel up again.
 */
export class ReconnectManager {
  private supervision: Supervision | null = null;
  private unsubscribe: Stop | null = null;
  private callbacks: ReconnectCallbacks = {};
  private hasSupervised = false;
  private lastConnectedNodeId: number | null = null;
  private networkHandoverGraceUntil = 0;
  private noteLegFailure: ReturnType<typeof createLegFailureWatch> | null = null;
  /** By node. */
  private readonly lastDnsDeathAt = new Map<number, number>();
  private readonly anycastBlacklist = new Set<string>();

  get state(): ReconnectState {
    return this.supervision?.state ?? 'idle';
  }

  get supervisedNode(): SupervisedNode | null {
    return this.supervision && shownNode(this.supervision.kept);
  }

  /** Replaces all of them. */
  setCallbacks(callbacks: ReconnectCallbacks): void {
    this.callbacks = callbacks;
  }

  /** Begins to supervise a tunnel that is open, in place of any other. */
  start(tunnel: SupervisedTunnel): void {
    const owner = {
      callbacks: () => this.callbacks,
      onRotationDue: () => reconnectNow(supervision, 'rotation', QUICK_RECONNECT_THRESHOLD),
      stop: () => this.stop(),
    };
    const replaced = this.release();
    // The user may connect while a resume runs. That resume then fails, and would hold this tunnel as paused.
    captivePortalState.abandonPause('reconnect_manager_start');
    const supervision: Supervision = new Supervision(tunnel, owner, replaced);
    this.supervision = supervision;
    this.hasSupervised = true;
    this.unsubscribe = stopAll(
      subscribeHeartbeat(supervision),
      subscribeAppState(supervision),
      subscribeNetInfo(
        supervision,
        () => (this.networkHandoverGraceUntil = Date.now() + NETWORK_HANDOVER_BANNER_GRACE_MS),
      ),
      subscribeEngineEvents(supervision),
      subscribeTunnelTaken(supervision),
    );
    supervision.setConnected(undefined);

    void runCarrierInfoProbeAndLog({ trigger: 'reconnect-manager:start' });
    const { userId, nodeId, coldStartProbeTarget: target } = tunnel;
    if (target && nodeId !== this.lastConnectedNodeId) {
      const isConnected = () => !supervision.hasEnded && supervision.state === 'connected';
      void runColdStartProbe({ userId, nodeId, target, isConnected });
    }
    this.lastConnectedNodeId = nodeId;
  }

  /** Ends the supervision, and leaves the tunnel to the caller. May be called at any time. */
  stop(): void {
    mobileResumeCoordinator.cancelPending('reconnect_manager_stop');
    void unbindProcessFromNetwork({ trigger: 'reconnect-manager:stop' });
    if (!this.hasSupervised) return;
    const ended = this.release();
    this.lastDnsDeathAt.clear();
    dnsDeathWatcher.stop();
    // The events that would end a pause are no longer heard, and its gate would refuse every later connect.
    captivePortalState.abandonPause('reconnect_manager_stop');
    ended?.episode.rest();
  }

  destroy(): void {
    this.stop();
    this.callbacks = {};
    this.lastConnectedNodeId = null;
  }

  /** Whether the phone has only just changed networks under a supervised tunnel. */
  isInNetworkHandoverGraceWindow(): boolean {
    return Date.now() < this.networkHandoverGraceUntil;
  }

  requestUrltestReevaluate(reason: string): void {
    this.supervision?.reevaluation.request(reason, this.state);
  }

  async reemitProfileAndReload(wish: ReemitWish): Promise<ReemitResult> {
    const { supervision } = this;
    if (!supervision) return { applied: false, reason: 'state_not_reconnectable', newBytes: null, oldBytes: null };
    return reemitProfileAndReload(supervision, wish, () => this.checkTunnel());
  }

  /** The engine has rebuilt the tunnel by itself and now runs this profile. */
  updateLastConfig(profile: EngineProfile, profileSessionExpiresAt: number | null): void {
    if (!this.supervision) return;
    this.supervision.keepTunnel({ config: profile, profileSessionExpiresAt });
    this.supervision.tellReloaded();
  }

  /** For whoever has loaded the engine and failed: the tunnel may have gone down with that. */
  checkTunnel(): void {
    if (this.supervision) void handleTrigger(this.supervision, 'heartbeat', ['connected', 'detecting']);
  }

  /** The tunnel is open again after the pause for a login page. */
  commitCaptiveResume({ config, profileSessionExpiresAt, buildParams }: CaptiveResume): void {
    const { supervision } = this;
    if (!supervision) return;
    supervision.keepTunnel({ config, profileSessionExpiresAt, ...(buildParams && { buildParams }) });
    supervision.reevaluation.forget();
    supervision.episode.cutOff();
    supervision.setConnected(undefined, { isNew: true });
  }

  /** The tunnel carries traffic but resolves no names, which no check would notice. Answers whether it reconnects. */
  requestDnsDeathReconnect(): boolean {
    const { supervision } = this;
    if (!supervision || isTunnelTaken() || !DNS_DEATH_STATES.includes(supervision.state)) return false;
    const { nodeId } = supervision.kept;
    if (Date.now() - (this.lastDnsDeathAt.get(nodeId) ?? -Infinity) < DNS_DEATH_RECONNECT_GAP_MS) return false;
    this.lastDnsDeathAt.set(nodeId, Date.now());
    reconnectNow(supervision, 'dns_death', 0);
    return true;
  }

  escalateToNodeSwitch(reason: string): void {
    if (this.supervision) escalateToNodeSwitch(this.supervision, reason);
  }

  noteNativeLegFailure(outboundTag: string, failKind: LegFailKind): void {
    this.noteLegFailure ??= createLegFailureWatch();
    this.noteLegFailure(outboundTag, failKind, this.supervision?.kept.nodeId ?? null);
  }

  hasPendingUrltestReevaluate(): boolean {
    return this.supervision?.reevaluation.isPending() ?? false;
  }

  getDownNodes(): ReadonlySet<number> {
    return this.supervision?.downNodes ?? new Set();
  }

  isNodeDown(nodeId: number): boolean {
    return this.getDownNodes().has(nodeId);
  }

  getAnycastBlacklist(): Set<string> {
    return this.anycastBlacklist;
  }

  private release(): Supervision | null {
    const { supervision } = this;
    this.unsubscribe?.();
    supervision?.dispose();
    this.supervision = this.unsubscribe = null;
    return supervision;
  }
}
