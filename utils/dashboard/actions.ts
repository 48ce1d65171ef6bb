import type { JsonRecord } from '@/utils/common/check';
import type { IpListNode } from '@/utils/nodes/rows';
import type { QuotaView } from '@/utils/plans/quota';
import type { PreflightDiagnosticResult } from '@/utils/preflight-diagnostic';
import type { RoutingMode } from '@/utils/routing/mode';
import type { StopCause } from './held';

/** A connect that the app starts by itself, to bring back a lost connection. */
export interface AutoRecoverRound {
  nodeId: number | null;
}

export type RefreshTrigger = 'renewal' | 'invalid' | 'ge_fallthrough' | 'entitlement_denied' | 'entitlement_changed';

export interface MemberTicketRefreshOutcome {
  /** "ok" when a new ticket is in force; else why the refresh was skipped, or the code of its failure. */
  code: string;
  /** Of the new ticket. */
  nodeId: number | null;
  httpStatus: number;
  boAction?: string;
  retryAfterSeconds?: number;
  /** The ticket came, and did not get into force. */
  applyFailed?: boolean;
  /** With "throttled". */
  throttledUntil?: number;
}

export interface PostVpnDiagnosticOptions {
  /** How the network stood before the tunnel. */
  preflightPrePromise?: Promise<PreflightDiagnosticResult | null>;
  /** 0 for a member; only another user's protocol is ever switched. */
  userId: number;
  openStartedAtMs?: number;
  suppressSlowProxy?: boolean;
  /** Called when the probes do not run after all. */
  onA3Skipped?(): void;
  /** Without a picture of the network before, probes that have run count as a clean comparison. */
  clearOnPostRanWithoutPre?: boolean;
}

export type PickTrigger = 'quick_connect' | 'smart_button';
export type FreeTrafficTrigger = 'refresh' | 'foreground' | 'tab_home';
export type SyncOutcome = 'pending' | 'connected' | 'disconnected' | 'timeout';

/** What one story may ask of another, and the screen of any; by the story's folder. */
export interface DashboardActions {
  connect: {
    /** Without a round, the member has asked for it. */
    handleStart(round?: AutoRecoverRound): Promise<void>;
    handleKeloConnect(): void;
    handleKeloPendingOverride(): void;
  };

  close: {
    /** Rejects when the tunnel cannot be shown to be down; it then still counts as up. */
    closeVpn(reason?: string): Promise<void>;
    handleStop(cause?: StopCause): Promise<void>;
    handleUserDisconnect(): Promise<void>;
    handleLogout(): void;
    cancelLogout(): void;
    confirmLogout(): Promise<void>;
  };

  follow: {
    lastSyncOutcome(): SyncOutcome;
    handleFocus(): void;
    handleBlur(): void;
    /** With `isNewTunnel` the next reading begins a new count. */
    attachTrafficListener(options?: { isNewTunnel?: boolean }): Promise<void>;
    /** The tunnel is reopened under the listener, and counts from zero again. */
    expectTrafficReset(): void;
    /** Shows what the engine does now, and answers whether a tunnel is up. Never rejects. */
    syncConnectionState(): Promise<boolean | null>;
    /** A check of the tunnel's traffic has passed. */
    noteVerified(): void;
    /** The tunnel has another exit, whose address is asked for in a moment; `announce` is called then. */
    refetchPublicIpSoon(announce?: () => void): void;
  };

  nodes: {
    /** A plain call joins the load under way; a fresh one gets a load of its own after it. */
    loadNodeList(options?: { fresh?: boolean }): Promise<void>;
    /** Whether the last load brought a list. */
    isNodeListLoaded(): boolean;
    refreshNodeListThrottled(source: 'focus' | 'foreground' | 'tab_home'): void;
    /** False when such a refetch is already under way. */
    vpn609RefetchCatalogueGuarded(triggerSource: 'smart_button' | 'connect_button'): boolean;
    isRefetchingCatalogue(): boolean;
    ensureMemberSmartPickId(trigger: PickTrigger): Promise<number | null>;
  };

  plan: {
    performFreeTrafficRefresh(trigger?: FreeTrafficTrigger): void;
    /** Shows a usage reply, asked for during the connection of that epoch. */
    applyUsage(usageData: JsonRecord, readingEpoch: number, trigger: string): QuotaView;
    /** The next reading that shows an entitlement counts as a gain, and asks for a new ticket. */
    awaitEntitlementGain(): void;
  };

  ticket: {
    /** Never rejects. */
    performMemberTicketRefresh(
      trigger: RefreshTrigger,
      options?: { bypassThrottle?: boolean },
    ): Promise<MemberTicketRefreshOutcome>;
    memberTicketExpiresAt(): number | null;
    refreshAttempts(): number;
    resetRefreshBudget(): void;
  };

  switch: {
    handleKeloSelectNode(nodeId: number): void;
    handleKeloSmartSelect(): Promise<void>;
    handleKeloSelectRoutingMode(mode: RoutingMode): void;
    /** Answers whether a switch to another node was asked for. */
    escalationSwitch(reason: string, emitCount: number): boolean;
    /** A switch waits for further taps, or for its turn. */
    isSwitchRequested(): boolean;
  };

  denial: {
    noteMemberConcurrentLimit(path: 'connect' | 'switch' | 'refresh'): void;
  };

  recover: {
    cancelAutoRecover(reason: 'manual_connect' | 'user_stop' | 'logout'): void;
    noteRoundIssued(): void;
  };

  diagnose: {
    /** Returns at once; the rest runs beside the tunnel. */
    runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId: number, options: PostVpnDiagnosticOptions): void;
    /** The profile from which the protocol test cuts its tunnels. Each call asks the service for a ticket. */
    buildDiagnosticBaseConfig(): Promise<string>;
  };

  view: {
    openKeloSettings(): void;
    handleKeloOpenServers(): void;
    goHome(): void;
    openConnectionMode(): void;
    closeOverlay(): void;
    dismissConnErrorOverlay(): void;
    reconnectAfterError(): void;
    switchServerAfterError(): void;
    regenerateConfig(): Promise<void>;
    openDeviceManagement(): void;
    openAlwaysOnGuide(): void;
    openLogs(): void;
    openStore(): void;
    openOrders(): void;
    openUsage(): void;
    openRedeemInput(): void;
    openRedeemRecords(): void;
    openReservation(): void;
    emitUiStateSnapshot(trigger: string, cause: string): void;
  };

  help: {
    /** Tests the network, unless there are results to show. */
    openNetworkTest(): void;
    runNetworkTest(): Promise<void>;
    openDiagnostics(): void;
    openFeedback(): void;
    setFeedbackType(type: string): void;
    setFeedbackText(text: string): void;
    /** `server` is the name of the node that the form shows. Never rejects. */
    submitFeedback(server: string | null): Promise<void>;
  };

  legacy: {
    /** Connects to the row that was picked, or else to the nearest one. */
    handleStartRow(): Promise<void>;
    /** A tap on a row: the next connect's row, or while a tunnel is up the candidate for a switch. */
    switchRegion(regionId: number): Promise<void>;
    /** Moves the tunnel to that row, or else to the candidate. */
    confirmSwitchRegion(target?: number): Promise<void>;
    confirmPendingSwitchDebounced(): void;
    /** The branded pages' taps on a row and on the smart choice. */
    selectRow(regionId: number): Promise<void>;
    selectBestRow(): Promise<void>;
  };

  rows: {
    /** One load of the backend's rows, kept ones first, for `nodes.loadNodeList`. Answers whether fresh ones came. */
    loadRows(): Promise<boolean>;
    /** The list to connect from; rejects when there is none. Its rows have no address when they are kept ones. */
    loadIpListForConnect(wantedRegion: number): Promise<readonly IpListNode[]>;
  };

  notices: {
    /** Frees that device's place and connects. Never rejects. */
    handleKickDevice(deviceId: string): Promise<void>;
    closeKickModal(): void;
    handleUpgrade(): void;
    closeUpgradeForm(): void;
    dismissVendorReject(): void;
    scheduleQuickLoginEnablePrompt(): void;
    cancelQuickLoginEnablePrompt(): void;
  };
}
