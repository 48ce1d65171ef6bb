import type { DIAGNOSTIC_PROTOCOL_IDS } from '@/settings/engine';
import type { JsonRecord } from '@/utils/common/check';

/** How a native stop ended. "clean", "already_down" and "no_profile" mean that the tunnel is down. */
export interface VpnStopOutcome {
  stage: 'clean' | 'already_down' | 'no_profile' | 'fail_closed' | 'stop_timeout' | 'timeout' | 'no-helper';
  elapsedMs: number;
  message: string;
  onDemandDisabled?: boolean;
  finalStatus?: string;
}

/** What the native part attaches to a rejected engine call. */
export interface NativeReason {
  errorReason: string;
  exceptionClass: string;
  deviceClass: string;
  manufacturer: string;
  brand: string;
  model: string;
  sdkInt: number;
  isHarmonyOs: boolean;
  emuiVersion: string;
  consentConfirmed: boolean | null;
  consentDecision: string;
  consentReasonSource: string;
}

export interface VpnConsentOutcome {
  granted: boolean;
  launched: boolean;
  deferredFromBackground: boolean;
  reason: string;
}

export type VpnConsentOrigin = 'initialize' | 'manual' | 'reconnect';

/** Cumulative bytes of the running engine, with the native split where it is offered. */
export interface ThroughputCounters {
  uplinkTotal: number;
  downlinkTotal: number;
  proxyBytesTotal?: number;
  directBytesTotal?: number;
  splitEpoch?: number;
}

/** A "status" event as it came, with the two totals settled. */
export type EngineStatusEvent = JsonRecord & { uplinkTotal: number; downlinkTotal: number };

export interface MemberAuthzDeniedEvent {
  /** The node of the current exit; 0 when it is unknown. */
  nodeId: number;
  deniedLines: number;
  source: 'urltest' | 'dns' | 'connection';
  kind: 'denied' | 'unavailable';
  line: string;
}

export type TunSelfcheckPath = 'open' | 'consent_retry' | 'foreground_recheck';

export interface TunTcpSelfcheckReport {
  verdict: 'ok' | 'broken' | 'unknown';
  kinds: readonly string[];
  totalMs: number;
  aborted: boolean;
  unavailable: boolean;
  path: TunSelfcheckPath;
  origin: string | null;
  openSeq: number;
  loadSeq: number;
  latestOpenSeq: number;
  latestLoadSeq: number;
}

export type OpenOrigin =
  | 'first_connect'
  | 'net_reconnect'
  | 'ticket_refresh'
  | 'node_switch'
  | 'mode_switch'
  | 'self_heal'
  | 'diagnostic';

export interface PreferredIP {
  address: string;
  port: number;
}

/** What a node's profile is built from, apart from its ticket. */
export interface NodeBuildParams {
  lineIP: string;
  port: number;
  nodeConfigJson: string | null;
  nodeType: string | null;
  /** Rows {ip, port, config} that serve as egress workers. */
  vlessWorkers?: readonly unknown[] | null;
  overridePreferredIPs?: readonly PreferredIP[] | null;
}

export interface NodeProfileInput extends NodeBuildParams {
  token: string;
  connectionMode?: { mode: 'smart'; liveSuffixes: readonly string[] } | null;
}

/** The connection that the session rebuilds by itself, on brands without member sign-in. */
export interface StaleTicketContext extends NodeBuildParams {
  userId: number;
  nodeId: number;
  nodeName: string;
}

/** "L0" leaves the tunnel's interface up. */
export type TunnelRepairLevel = 'L0' | 'L2';
export type TunnelRepairOutcome = 'ok' | 'failed' | 'timed_out' | 'unavailable';

export type DiagnosticProtocolId = (typeof DIAGNOSTIC_PROTOCOL_IDS)[keyof typeof DIAGNOSTIC_PROTOCOL_IDS];

export type ResolvedConfig = { ok: true; config: JsonRecord } | { ok: false; reason: string };

/** An engine profile cut down to the outbound of one protocol. */
export type IsolatedConfig =
  | {
      ok: true;
      config: JsonRecord;
      selectedOutboundTag: string;
      selectedOutboundType: string;
      keptRuleSetTags: string[];
      droppedRuleSetTags: string[];
    }
  | { ok: false; reason: string };

/**
 * The engine session as the services see it. It alone loads a profile into the engine
 * and opens or closes the tunnel; callers hold the tunnel-op lock while they do so, or begin an unlocked open.
 */
export interface OpenOptions {
  origin?: OpenOrigin;
  /** The caller tells the support himself, once all his tries have failed. */
  isReported?: boolean;
}

export interface TunnelEngine {
  buildNodeProfile(input: NodeProfileInput): Promise<string>;
  /** The profile of a pool of VLESS workers {ip, port, config}. It holds no ticket. */
  buildVlessPoolProfile(
    vlessWorkers: readonly unknown[],
    overridePreferredIPs?: readonly PreferredIP[] | null,
  ): Promise<string>;
  /** Whether the last profile built takes part in the video-route experiment. */
  getVlessFbGoogleVideoRouteExperimentFlag(): boolean;
  /** Turns a parsed profile, a profile text or a request to the native builder into a parsed profile. */
  resolveBaseConfigToConfigObject(
    base: unknown,
    options: { nativeProfileBuilder: (request: string) => Promise<unknown> },
  ): Promise<ResolvedConfig>;
  buildIsolatedDiagnosticConfig(config: JsonRecord, protocol: string): IsolatedConfig;
  /** The protocols that a parsed engine profile offers, or null when it is none. */
  listAvailableDiagnosticProtocols(config: unknown): DiagnosticProtocolId[] | null;

  isInitialized(): boolean;
  /** Makes the engine library ready without asking for consent. Never rejects. */
  initAndroidOnce(): Promise<boolean>;
  initialize(): Promise<void>;
  setProfile(profile: string | JsonRecord, options: { nodeName: string }): Promise<void>;
  open(options?: OpenOptions): Promise<unknown>;
  close(callerTag?: string, options?: { skipNetworkResetWhenNoop?: boolean }): Promise<string>;
  closeWithOutcome(): Promise<VpnStopOutcome>;
  forceKill(): Promise<boolean>;
  resetNetworkStack(): Promise<boolean>;
  getStatus(): Promise<string>;
  /** Never rejects. */
  requestTunnelRepair(level: TunnelRepairLevel): Promise<TunnelRepairOutcome>;

  /** An attempt is classed once, by whichever of its two ends is noted first. None of the three throws. */
  beginConnectAttempt(): void;
  noteConnectAttemptSucceeded(): void;
  noteConnectAttemptFailed(): void;
  /** Names the connection that the session keeps alive while it is supervised. Work on the one before ends. */
  setStaleTicketContext(context: StaleTicketContext): void;
  /** Brings that connection back with a new ticket, after it was closed for a network's login page. */
  resumeFromCaptivePortal(cancelled: () => boolean): Promise<void>;

  requestVpnConsent(origin: VpnConsentOrigin): Promise<VpnConsentOutcome>;
  handleVpnConsentError(error: unknown, origin: VpnConsentOrigin): Promise<VpnConsentOutcome>;
  beginVpnConsentManualAttempt(): void;
  handleVpnConsentAppStateChange(state: string): void;

  statusClientConnect(): Promise<void>;
  setStatusCallback(callback: ((event: EngineStatusEvent) => void) | null): void;
  getLatestThroughput(): ThroughputCounters | null;

  setMemberStaleTicketHandler(handler: (() => void) | null): void;
  setMemberGeFallthroughHandler(handler: (() => Promise<boolean>) | null): void;
  setMemberAuthzDeniedHandler(handler: ((event: MemberAuthzDeniedEvent) => void) | null): void;
  setMemberRtLineHandler(handler: (line: string) => void, wantsAny: () => boolean): void;
  clearMemberRtLineHandler(handler: (line: string) => void): void;
  setTunTcpSelfcheckListener(owner: object, listener: (report: TunTcpSelfcheckReport) => void): void;
  /** Answers whether the owner still held the place. */
  clearTunTcpSelfcheckListener(owner: object): boolean;
  ownsTunTcpSelfcheckListener(owner: object): boolean;
  runTunTcpSelfcheckNow(path: TunSelfcheckPath): void;
  getTunTcpSelfcheckSeqs(): { openSeq: number; loadSeq: number };

  getSelectedSubOutbound(): string | null;
  getSelectedSubOutboundRaw(): string | null;
  getMostRecentGeDialLeg(): string | null;
  getUrltestPoolSize(): number;
  getPoolMutatedAgeMs(): number;
  getMemberRtMainPoolLegCount(line?: string): number;
  getMainPoolUrltestTagCount(): number;
  /** Whether any leg of the main group has answered a test since the open; null before the first result. */
  hasMainPoolAnswered(): boolean | null;
  getLastMainPoolAvailableAtMs(): number;
  getLastMainPoolAvailableTag(): string;
  getMemberAuthzLastDeniedAtMs(): number;
  getMemberAuthzLastUnavailableAtMs(): number;
  resetGoogleEgressFailoverState(): void;

  fireActivePoolStateSnapshot(trigger: string, context?: JsonRecord): void;
  fireFlowSnapshotForManualReport(): void;
  /** Counts a signed video that a probe fetched through this tunnel. */
  recordAxisASignedVideoOk(): void;
  /** Keeps whether the native player last drew a first frame, or why that is unknown. */
  recordRenderOutcome(firstFrameRendered: boolean | null, renderNullReason: string | null): void;
}
