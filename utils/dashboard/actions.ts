import type { RenewalCooldownExpiredHandler } from '@/utils/credentials/token-refresh';
import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import type { RoutingMode, RoutingModeSource } from '@/utils/routing/mode';
import type { MemberAuthzDeniedEvent } from '@/utils/tunnel/engine';
import type { AutoRecoverRound, DashboardHeld } from './held';
import type { SoftValidationResult } from './soft-validation';
import type { DashboardPage } from './state';

export interface SyncOptions {
  /** Looks three more times before it believes that the tunnel is down. */
  retryOnDisconnected?: boolean;
  onNativeConnected?: () => void;
}

export type PickTrigger = 'quick_connect' | 'smart_button';

export interface PostVpnDiagnosticOptions {
  /** How the network stood before the tunnel. */
  preflightPrePromise?: Promise<unknown>;
  userId: number;
  openStartedAtMs: number;
}

/** Everything that the dashboard can do. Flows call each other only through this index. */
export interface DashboardActions {
  // Connect
  handleStart(): Promise<void>;
  /** Without a round, the member has asked for it. */
  handleStartMember(round: AutoRecoverRound | null): Promise<void>;
  ensureMemberSmartPickId(trigger: PickTrigger): Promise<number | null>;
  armMemberPoolSample(winnerNode: number, openStartedAtMs: number): void;
  cancelMemberPoolSample(): void;
  noteMemberConcurrentLimit(path: 'connect' | 'switch' | 'refresh'): void;
  installMemberHandlers(): void;
  removeMemberHandlers(): void;
  handleKeloConnect(): void;
  handleKeloSmartSelect(): Promise<void>;
  handleKeloPendingOverride(): void;
  handleKeloSelectNode(nodeId: number): void;
  handleKeloSelectRoutingMode(mode: RoutingMode): void;
  markEffectiveMode(mode: RoutingMode | null, source: RoutingModeSource, attemptId?: string): void;
  /** Rejects when the tunnel does not open; it is closed again then. */
  openVpn(expectedExitIps?: readonly string[], softValidationSkip?: boolean): Promise<void>;

  // Close
  /** Rejects when the tunnel cannot be shown to be down; it then still counts as up. */
  closeVpn(reason?: string): Promise<void>;
  /** "fail_open" takes down a dead tunnel, and leaves it to the app to bring the connection back. */
  handleStop(cause?: 'user' | 'fail_open'): Promise<void>;
  handleUserDisconnect(): Promise<void>;
  handleLogout(): void;
  confirmLogout(): Promise<void>;

  // Follow the engine
  /** True: a tunnel is up. False: it is down. Null: nobody can tell. */
  syncConnectionState(options?: SyncOptions): Promise<boolean | null>;
  adoptMemberConnectedSession(): void;
  /** Call it when a rebuild of the tunnel has ended. */
  noteMemberBusyChanged(): void;
  handleAppStateChange(state: string): void;
  attachTrafficListener(): Promise<void>;
  detachTrafficListener(): void;
  emitUiStateSnapshot(trigger: string, cause: string): void;
  emitManualReportSnapshot(): Promise<void>;

  // The shown address
  /** Asks again for an address that stays unknown under the new tunnel. */
  armVpn609PublicIpRefetch(origin: 'first_connect' | 'net_reconnect' | 'ge_fallthrough'): void;
  settlePublicIpRefetch(): void;
  cancelPublicIpRefetch(): void;

  // Nodes
  /** A plain call joins the load under way; a fresh one gets a load of its own after it. */
  loadNodeList(options?: { fresh?: boolean }): Promise<void>;
  refreshNodeListThrottled(source: 'focus' | 'foreground' | 'tab_home'): void;
  /** False when such a refetch is already under way. */
  vpn609RefetchCatalogueGuarded(triggerSource: 'smart_button' | 'connect_button'): boolean;
  /** The service may be asked again after it refused to renew the sign-in for a while. */
  handleRenewalCooldownExpired: RenewalCooldownExpiredHandler;
  resetPnfStreak(reason: string): void;
  applyDeferredMemberNodesClear(closeReason: string): void;

  // Traffic and plan
  performFreeTrafficRefresh(trigger?: DashboardHeld['freeTrafficTrigger']): void;

  // Pages
  showPage(page: DashboardPage): void;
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
  handleFocus(): void;
  handleBlur(): void;
  /** A second push within a moment is taken for the same tap. */
  pushRouteOnce(path: string): void;

  // To come: `to-come.ts` names them
  openRedeemInput(): void;
  openRedeemRecords(): void;
  openUsage(): void;
  openStore(): void;
  openOrders(): void;
  openLogs(): void;
  openAlwaysOnGuide(): void;
  openFeedback(): void;
  openNetworkTest(): void;
  openAnnouncements(): void;
  openReservation(): void;
  offerAlwaysOnGuide(): void;
  scheduleQuickLoginEnablePrompt(): void;
  cancelQuickLoginEnablePrompt(): void;
  cancelMemberAutoRecover(reason: 'manual_connect' | 'user_stop' | 'logout' | 'unmount'): void;
  noteAutoRecoverRoundIssued(): void;
  resetAutoRecoverRounds(): void;
  noteAutoRecoverAppState(state: string): void;
  takeMemberReticket(): void;
  resetMemberReticketForSessionEnd(): void;
  renewMemberTicketIfDue(): void;
  noteMemberRtEvent(event: 'connected' | 'disconnected' | 'user-stop', facts?: { nodeId: number | null }): void;
  setMemberRtForeground(isForeground: boolean): void;
  setMemberRtNetworkKind(kind: string): void;
  /** The member may have a tunnel again: a running one needs a new ticket for it. */
  handleEntitlementGained(trigger: string): void;
  scheduleMemberTicketRenewal(built: BuiltMemberProfile): void;
  endMemberTicketRenewal(): void;
  performMemberTicketRefresh(trigger: string, options?: { bypassThrottle?: boolean }): Promise<boolean> | undefined;
  armMemberReconnect(): void;
  disarmMemberReconnect(): void;
  handleReconnectMember(): void;
  handleMemberSwitchNode(nodeId: number, intent: 'quick' | 'manual'): void;
  performMemberSwitch(nodeId: number, intent: 'quick' | 'manual' | 'mode_switch', mode?: RoutingMode): void;
  escalationSwitch(reason: string): void;
  syncMemberNodeUi(from: number | null, to: number, reason: string, refetch: boolean): void;
  cancelMemberNodeSync(): void;
  clearMemberLineUnavailable(reason: string): void;
  handleMemberAuthzDenied(event: MemberAuthzDeniedEvent): void;
  registerMemberRtLineHandler(): void;
  unregisterMemberRtLineHandler(): void;
  noteMemberRtRebuilt(): void;
  giveUpMemberRt(): void;
  runMemberRtFetch(): void;
  handleMemberRtAction(): void;
  resetVpn413Session(id: string | null): void;
  requestVpn413Reevaluation(trigger: string): void;
  evaluateVpn413Selfcheck(): void;
  performVpn413SelfHeal(): void;
  enterVpn413Terminal(): void;
  recheckDeferredVpn413OnForeground(): void;
  validateVpnDataPlaneSoft(
    previousIp: string | null,
    expectedExitIps: readonly string[],
    options: { softValidationSkip: boolean },
  ): Promise<SoftValidationResult> | undefined;
  runPreflightDiagnostic(phase: 'pre-vpn'): Promise<unknown> | undefined;
  probeContentPlane(probe: { nodeId: number; protocol: string; trigger: string }): void;
  runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId: number, options: PostVpnDiagnosticOptions): void;
  resetPostVpnDiagnostic(): void;
  buildDiagnosticBaseConfig(): void;
  onYoutubeStillBroken(): void;

  // To come with the brands without member sign-in
  loadIpListForConnect(): void;
  startVpnForRegion(region: number): Promise<void> | undefined;
  runVpnOperation(operation: () => Promise<void> | undefined): Promise<void> | undefined;
  switchRegion(): void;
  confirmSwitchRegion(): void;
  handleKickDevice(): void;
  handleUpgrade(): void;
  followAndroid16Advisory(): void;
}
