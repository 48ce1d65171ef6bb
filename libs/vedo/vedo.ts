/*
 * Joins the parts of a VPN session into one object and passes many of their functions straight
 * through as its own members. A profile is built, loaded with `setProfile` and then opened; engine
 * events come in through `attachListeners` and go to the status stream, the log watch and the
 * system-stop watch. The log watch passes markers on to the current `recovery` and reports a dead
 * egress to `egress`, and both of these shape the next `buildNodeProfile`. Stops of either kind
 * end in `forgetTunnel`. The fields are built from one another, so their order in the class
 * matters.
 */
import type { JsonRecord } from '@/utils/common/check';
import { fireMarker, receiveNativeFireMarker, resetA1DomainResolverCache } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { recordMemberNodeDenied, type NodeDenialReport } from '@/utils/member-connection/node-cooldown';
import { resetProbeResolutionMap } from '@/utils/probe-flight-registry';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { NodeProfileInput, OpenOptions, StaleTicketContext, TunnelEngine } from '@/utils/tunnel/engine';
import { createConnectAttempt } from './connect-attempt';
import { createEgressFallthrough } from './egress-fallthrough';
import { createEngineEvents } from './events';
import { createFlowAccounting } from './flow-accounting';
import { createLogWatch } from './log';
import { firePoolSnapshot } from './pool-snapshot';
import {
  buildIsolatedDiagnosticConfig,
  buildNodeProfile,
  buildVlessPoolProfile,
  joinsVideoRouteExperiment,
  listAvailableDiagnosticProtocols,
  resolveBaseConfigToConfigObject,
} from './profile';
import { beginRecovery, type Recovery } from './recovery';
import { createTunSelfcheck } from './selfcheck';
import { createConsent } from './session/consent';
import { createLibrary } from './session/library';
import { loadProfile } from './session/load-profile';
import { resetNetworkStack } from './session/network-stack';
import { createOpen } from './session/open';
import { requestTunnelRepair } from './session/repair';
import { createStatusReader } from './session/status';
import { createStatusStream } from './session/status-stream';
import { createStop } from './session/stop';
import { createStrayTunnelGuard } from './session/stray-tunnel';
import { createSystemStopWatch } from './session/system-stop';

function reportDeniedNode(nodeId: number, report: NodeDenialReport): void {
  recordMemberNodeDenied(nodeId, report);
  // Each report is recorded, but the marker goes out only for one whose reason is
  // `threshold_reached`.
  if (report.reason !== 'threshold_reached') return;
  const { deniedLines: denied_lines, deniedConns: denied_conns } = report;
  fireMarker('vpn583-cooldown-early-entered', { winner_node: nodeId, denied_lines, denied_conns });
}

/**
 * The session with the native tunnel engine: the only code that loads a profile, opens the
 * tunnel or closes it. Callers hold the tunnel-op lock while they do so, or begin an unlocked open.
 */
export class VEdo implements TunnelEngine {
  /**
   * Null until the first `setStaleTicketContext`. Later calls replace it and `forgetTunnel` leaves
   * it in place, so code here reads the field afresh and allows for null.
   */
  private recovery: Recovery | null = null;
  /**
   * Looks `recovery` up at the time of the call. A value captured here would stay null, because
   * the recovery is created later and may be replaced. Without one the getter gives undefined.
   */
  private readonly egress = createEgressFallthrough(() => this.recovery?.rebuildWithoutEgress);
  private readonly log = createLogWatch({
    writeAppLog: (message) => logApp('info', message),
    // A native marker has two takers: the app-wide receiver gets each one, the recovery only once
    // there is one.
    receiveMarker: (tag, values) => {
      receiveNativeFireMarker(tag, values);
      this.recovery?.receiveMarker(tag, values);
    },
    fireMarker,
    reportDeniedNode,
    egressDied: () => void this.egress.fallThrough(),
    ticketRecovery: () => this.recovery,
  });
  /**
   * `stream` and `systemStop` are built further down, so they are reached through arrows that run
   * later. `this.log.receive` can be handed over directly because `log` exists already.
   */
  private readonly attachListeners = createEngineEvents({
    onStatus: (payload) => this.stream.receive(payload),
    onLogLine: this.log.receive,
    onStopped: () => void this.systemStop.noteStopped(),
  });
  private readonly stream = createStatusStream(this.attachListeners);
  private readonly flow = createFlowAccounting(this.stream.getLatestThroughput);
  private readonly library = createLibrary(this.attachListeners);
  private readonly consent = createConsent();
  private readonly selfcheck = createTunSelfcheck();
  readonly getStatus = createStatusReader();
  private readonly systemStop = createSystemStopWatch(this.getStatus, () => this.forgetTunnel());
  /**
   * `stop` and `strays` need each other. `strays` reads `stop.close` while the instance is built,
   * so `stop` may touch `strays` only inside this callback; with the two fields swapped, the
   * constructor would throw on an undefined `stop`.
   */
  private readonly stop = createStop(() => {
    const forgetOpen = this.strays.beginClose();
    // The second half of a close: the tunnel's state is cleared before `forgetOpen` runs.
    return () => {
      this.forgetTunnel();
      forgetOpen();
    };
  });
  /**
   * Gets the bare `stop.close`, not the public `close`, which is wrapped by `systemStop.own`.
   */
  private readonly strays = createStrayTunnelGuard(this.stop.close);
  /**
   * Reads `systemStop`, `consent`, `strays` and `selfcheck` at once, so it has to stay below all
   * four.
   */
  private readonly openTunnel = this.systemStop.own(
    createOpen(this.consent, this.strays, this.selfcheck.noteOpened),
  );
  private readonly attempt = createConnectAttempt();
  private activeCarrierSlug = 'unknown';
  private isVideoRouteTested = false;

  readonly buildVlessPoolProfile = buildVlessPoolProfile;
  readonly resolveBaseConfigToConfigObject = resolveBaseConfigToConfigObject;
  readonly buildIsolatedDiagnosticConfig = buildIsolatedDiagnosticConfig;
  readonly listAvailableDiagnosticProtocols = listAvailableDiagnosticProtocols;

  /**
   * An arrow in a field keeps its `this` when it is passed on as a plain function, and reads the
   * flag at each call.
   */
  readonly getVlessFbGoogleVideoRouteExperimentFlag = (): boolean => this.isVideoRouteTested;

  /** The profile heeds what has been learned of the running tunnel; a new connection names itself first. */
  async buildNodeProfile(input: NodeProfileInput): Promise<string> {
    // A `vless` input leaves the flag as it was, so the getter keeps answering for the last input
    // of another type.
    if (input.nodeType !== 'vless') this.isVideoRouteTested = joinsVideoRouteExperiment(input);
    const dnsFinalLeg = this.recovery?.dnsFinalLeg() ?? null;
    // The two learned values stand after the spread and so win over fields of the same name in the
    // input. The call goes to the imported function, not back to this method.
    return buildNodeProfile({ ...input, dnsFinalLeg, withoutEgress: this.egress.isGoogleEgressRouteSuppressed() });
  }

  /**
   * Aliases such as this one are read while the instance is built, so they must stand below the
   * field that they come from.
   */
  readonly isInitialized = this.library.isInitialized;
  readonly initAndroidOnce = this.library.initAndroidOnce;

  /**
   * Returning normally means that the library is ready and consent is granted; either failure
   * throws. The user is asked only when consent is not there yet.
   */
  async initialize(): Promise<void> {
    if (!(await this.library.initAndroidOnce())) throw new Error('VEdo Android初始化失败');
    if (this.consent.isConsentGranted()) return;
    const { granted, reason } = await this.consent.requestVpnConsent('initialize');
    if (granted) return;
    const failure = new Error(`cannot get vpn permission, aborted (failure_type=${reason})`);
    // The reason is in the message for people and on the error as a property, so that a caller can
    // branch on it without parsing text.
    throw Object.assign(failure, { vpnConsentFailureType: reason });
  }

  async setProfile(profile: string | JsonRecord, { nodeName }: { nodeName?: string } = {}): Promise<void> {
    // Both notes come before the load, so the selection seen under the earlier profile is gone
    // even when `loadProfile` rejects.
    this.selfcheck.noteLoad();
    this.log.selection.forget();
    await loadProfile(profile, nodeName);
  }

  async open(options?: OpenOptions): Promise<unknown> {
    // Runs before the engine is asked to open, so the log watch is prepared before any line of
    // this attempt can arrive.
    this.log.beginOpen();
    return this.openTunnel(options);
  }

  /**
   * The three ways to stop go through `systemStop.own`, as `openTunnel` does. The two functions
   * after them are passed on without it.
   */
  readonly close = this.systemStop.own(this.stop.close);
  readonly closeWithOutcome = this.systemStop.own(this.stop.closeWithOutcome);
  readonly forceKill = this.systemStop.own(this.stop.forceKill);
  readonly resetNetworkStack = resetNetworkStack;
  readonly requestTunnelRepair = requestTunnelRepair;

  readonly beginConnectAttempt = this.attempt.beginConnectAttempt;
  readonly noteConnectAttemptSucceeded = this.attempt.noteConnectAttemptSucceeded;
  readonly noteConnectAttemptFailed = this.attempt.noteConnectAttemptFailed;

  setStaleTicketContext(context: StaleTicketContext): void {
    // The old recovery must be ended while the field still points to it; after the assignment
    // below nothing here could reach it.
    this.recovery?.end();
    // Resets `egress` directly. The public method of the same name would also call `startOver` on
    // the recovery that has just been ended.
    this.egress.resetGoogleEgressFailoverState();
    this.recovery = beginRecovery(context);
    this.log.watchDirectDials();
  }

  async resumeFromCaptivePortal(cancelled: () => boolean): Promise<void> {
    // Resuming needs the context of an earlier connection, so it fails here until
    // `setStaleTicketContext` has been called once.
    if (!this.recovery) throw new Error('captive resume: 無可用連線 context(需 user 手動連線)');
    await this.recovery.resume(cancelled);
  }

  readonly requestVpnConsent = this.consent.requestVpnConsent;
  readonly handleVpnConsentError = this.consent.handleVpnConsentError;
  readonly beginVpnConsentManualAttempt = this.consent.beginVpnConsentManualAttempt;
  readonly handleVpnConsentAppStateChange = this.consent.handleVpnConsentAppStateChange;

  readonly statusClientConnect = this.stream.statusClientConnect;
  readonly setStatusCallback = this.stream.setStatusCallback;
  readonly getLatestThroughput = this.stream.getLatestThroughput;

  readonly setMemberStaleTicketHandler = this.log.staleTicket.setMemberStaleTicketHandler;
  readonly setMemberGeFallthroughHandler = this.egress.setMemberGeFallthroughHandler;
  readonly setMemberAuthzDeniedHandler = this.log.authorization.setMemberAuthzDeniedHandler;
  readonly setMemberRtLineHandler = this.log.runTimeLines.setMemberRtLineHandler;
  readonly clearMemberRtLineHandler = this.log.runTimeLines.clearMemberRtLineHandler;
  readonly setTunTcpSelfcheckListener = this.selfcheck.setTunTcpSelfcheckListener;
  readonly clearTunTcpSelfcheckListener = this.selfcheck.clearTunTcpSelfcheckListener;
  readonly ownsTunTcpSelfcheckListener = this.selfcheck.ownsTunTcpSelfcheckListener;
  readonly runTunTcpSelfcheckNow = this.selfcheck.runTunTcpSelfcheckNow;
  readonly getTunTcpSelfcheckSeqs = this.selfcheck.getTunTcpSelfcheckSeqs;

  readonly getSelectedSubOutbound = this.log.selection.getSelectedSubOutbound;
  readonly getSelectedSubOutboundRaw = this.log.selection.getSelectedSubOutboundRaw;
  readonly getMostRecentGeDialLeg = this.log.egressDial.getMostRecentGeDialLeg;
  readonly getUrltestPoolSize = this.log.pool.getUrltestPoolSize;
  readonly getPoolMutatedAgeMs = this.log.pool.getPoolMutatedAgeMs;
  readonly getMemberRtMainPoolLegCount = this.log.pool.getMemberRtMainPoolLegCount;
  readonly getMainPoolUrltestTagCount = this.log.pool.getMainPoolUrltestTagCount;
  readonly hasMainPoolAnswered = this.log.pool.hasMainPoolAnswered;
  readonly getLastMainPoolAvailableAtMs = this.log.pool.getLastMainPoolAvailableAtMs;
  readonly getLastMainPoolAvailableTag = this.log.pool.getLastMainPoolAvailableTag;
  readonly getMemberAuthzLastDeniedAtMs = this.log.authorization.getMemberAuthzLastDeniedAtMs;
  readonly getMemberAuthzLastUnavailableAtMs = this.log.authorization.getMemberAuthzLastUnavailableAtMs;

  resetGoogleEgressFailoverState(): void {
    // Both sides are reset together, since a profile is built from the state of both. Without a
    // recovery only `egress` has something to reset.
    this.egress.resetGoogleEgressFailoverState();
    this.recovery?.startOver();
  }

  setActiveCarrierSlug(slug?: string | null): void {
    // `||` rather than `??`: an empty slug becomes 'unknown' too, just like null and undefined.
    this.activeCarrierSlug = slug || 'unknown';
  }

  readonly getActiveCarrierSlug = (): string => this.activeCarrierSlug;

  fireActivePoolStateSnapshot(trigger: string, context?: JsonRecord): void {
    // The pool and the selection are read in one synchronous run, so the tags, the age and the
    // selected outbound describe the same moment.
    const { pool, selection } = this.log;
    const state = {
      tags: pool.availableTags(),
      changedAgoMs: pool.getPoolMutatedAgeMs(),
      selected: selection.getSelectedSubOutbound(),
    };
    firePoolSnapshot(trigger, state, context);
  }

  readonly fireFlowSnapshotForManualReport = this.flow.fireFlowSnapshotForManualReport;
  readonly recordAxisASignedVideoOk = this.flow.recordAxisASignedVideoOk;
  readonly recordRenderOutcome = this.flow.recordRenderOutcome;

  /** The tunnel is down: nothing that was learned of it holds for the next one. */
  private forgetTunnel(): void {
    // Reached from a close and from a stop that the system made. The probes are cancelled before
    // the state below is cleared. `recovery`, the carrier slug and the video route flag are not
    // touched here.
    cancelVpnProbes();
    this.log.forget();
    this.stream.forget();
    this.flow.forget();
    resetExitSnapshot();
    resetA1DomainResolverCache();
    resetProbeResolutionMap();
  }
}
