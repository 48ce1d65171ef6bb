import type { JsonRecord } from '@/utils/common/check';
import type { MemberBackoffKind } from '@/utils/member-connection/backoff';
import type { MemberNode } from '@/utils/member-connection/connect';
import type { FreeTrafficReading } from '@/utils/plans/quota';
import type { MemberSubscription } from '@/utils/plans/subscription';
import type { NetworkTestItem } from '@/utils/diagnostics/network-test';
import {
  displayedRoutingMode,
  getPreferredRoutingModeSync,
  resolveSessionRoutingMode,
  type RoutingMode,
} from '@/utils/routing/mode';
import { initialLegacyState, type LegacyState } from './legacy/state';
import type { RunKind } from './rebuild/roads';

export type DashboardPage = 'home' | 'servers' | 'settings';
type DashboardOverlay = 'connError' | 'feedback' | 'networktest' | 'connectionMode';

/** Why a connect waits for the service, and until when. */
export interface MemberPendingUiState {
  /** Another node may be ready sooner. */
  offerNodeSwitch: boolean;
  backoff?: { nodeId: number | null; remainSec: number; kind: MemberBackoffKind };
}

export interface TrafficTotals {
  downlinkTotal: number;
  uplinkTotal: number;
}

interface AccountProfile {
  tierName: string;
  /** 0 without a limit. */
  downloadLimitMbps: number;
}

/** What the dashboard shows or reacts to. */
export interface DashboardState extends LegacyState {
  page: DashboardPage;
  overlay: DashboardOverlay | null;

  /** A live tunnel, as far as the app knows. */
  isVpnConnected: boolean;
  /** Whether the phone has a network, and of which kind. */
  isOnline: boolean;
  networkType: string;

  /** The running tunnel is down, and whatever has it in hand is about to bring it back. A short moment is not counted. */
  isTunnelAway: boolean;

  /** What has the tunnel in hand. */
  running: RunKind | null;
  /** The engine has not told yet whether a tunnel was up before the screen. */
  isInitialSyncing: boolean;
  reconnectState: 'idle' | 'connected' | 'detecting' | 'reconnecting' | 'suspended' | 'failed';
  /** The reconnect attempt that is shown; a member's rebuilds are not counted. */
  retryCount: number;
  softValidationState: 'idle' | 'verifying' | 'verified' | 'unverified';
  /** When the running connect began. */
  connectStartTime: number | null;
  connectedSeconds: number;
  trafficTotals: TrafficTotals;

  memberNodes: readonly MemberNode[];
  isLoading: boolean;
  /** The node list could not be loaded, and there is no older one. */
  hasError: boolean;
  /** The node that connects ask for, and who chose it; null leaves the choice to each connect. */
  choice: { nodeId: number | null; by: 'member' | 'app' };
  memberConnectedNodeId: number | null;
  /** The same, kept after the tunnel has gone. */
  lastMemberNodeId: number | null;
  /** The node on which the last lost connection is wanted back: the chosen one, or else its own. */
  failedNodeId: number | null;
  memberPendingUi: MemberPendingUiState | null;
  /** The node that a running tunnel moves to. */
  memberSwitchTarget: number | null;
  /** The running tunnel's node turns the member away. */
  lineUnavailable: boolean;
  /** A new ticket is waited for, or being put into force, after a node turned the member away. */
  rtAwaiting: boolean;
  rtRefreshing: boolean;

  preferredRoutingMode: RoutingMode;
  /** The mode of the running tunnel. */
  effectiveRoutingMode: RoutingMode | null;
  /** The mode that a running tunnel moves to. */
  pendingTarget: RoutingMode | null;

  freeTraffic: FreeTrafficReading | null;
  /** What was left at an earlier start; shown until the service answers, and for nothing else. */
  cachedFreeTraffic: Pick<FreeTrafficReading, 'remainingMb' | 'nextExpiresAt'> | null;
  freeTrafficFailed: boolean;
  /** Null until the service told of the subscription. */
  subscription: MemberSubscription | null;
  /** The usage reply as it came. */
  usageData: JsonRecord | null;
  /** The connection during which that reading began. */
  readingEpoch: number | null;
  /** When he last bought or redeemed something, until the service has had the time to tell of it. */
  planChangedAt: number | null;
  /** A tap on connect waits for the service to say what there is to use. */
  isAskingTraffic: boolean;

  /** Of the last network test that came to its end. */
  networkTestItems: readonly NetworkTestItem[];
  lastCheckedAt: string;
  networkTesting: boolean;

  feedbackType: string;
  feedbackText: string;
  feedbackSending: boolean;

  /** Undefined until it was read, null when that failed. */
  accountProfile: AccountProfile | null | undefined;
  deviceId: string;
  logoutConfirmVisible: boolean;
  logoutBusy: boolean;
}

export const NO_CHOICE: DashboardState['choice'] = { nodeId: null, by: 'app' };

export const NO_TRAFFIC: TrafficTotals = { downlinkTotal: 0, uplinkTotal: 0 };

export function initialState(): DashboardState {
  return {
    ...initialLegacyState(),
    page: 'home',
    overlay: null,
    isVpnConnected: false,
    isOnline: true,
    networkType: 'unknown',
    running: null,
    isTunnelAway: false,
    isInitialSyncing: true,
    reconnectState: 'idle',
    retryCount: 0,
    softValidationState: 'idle',
    connectStartTime: null,
    connectedSeconds: 0,
    trafficTotals: NO_TRAFFIC,
    memberNodes: [],
    isLoading: true,
    hasError: false,
    choice: NO_CHOICE,
    memberConnectedNodeId: null,
    lastMemberNodeId: null,
    failedNodeId: null,
    memberPendingUi: null,
    memberSwitchTarget: null,
    lineUnavailable: false,
    rtAwaiting: false,
    rtRefreshing: false,
    preferredRoutingMode: getPreferredRoutingModeSync(),
    effectiveRoutingMode: null,
    pendingTarget: null,
    freeTraffic: null,
    cachedFreeTraffic: null,
    freeTrafficFailed: false,
    subscription: null,
    usageData: null,
    readingEpoch: null,
    planChangedAt: null,
    isAskingTraffic: false,
    networkTestItems: [],
    lastCheckedAt: '—',
    networkTesting: false,
    feedbackType: 'connection',
    feedbackText: '',
    feedbackSending: false,
    accountProfile: undefined,
    deviceId: '',
    logoutConfirmVisible: false,
    logoutBusy: false,
  };
}

/** A start or a stop runs; no other one may begin. */
export const isVpnBusy = ({ running }: Pick<DashboardState, 'running'>): boolean =>
  running === 'connect' || running === 'close';

export const isConnected = ({ isVpnConnected }: DashboardState): boolean => isVpnConnected;

export const selectedNodeId = ({ choice }: DashboardState): number | null => choice.nodeId;

/** The same, when the member picked it himself. */
export const manualNodeId = ({ choice }: DashboardState): number | null => (choice.by === 'member' ? choice.nodeId : null);

/** What the service is told of the choice. */
export const memberConnectIntent = (state: DashboardState): 'quick' | 'manual' =>
  manualNodeId(state) === null ? 'quick' : 'manual';

/** For `during`: a value for as long as a tunnel is up. */
export const whileConnected = ({ isVpnConnected }: DashboardState): true | null => isVpnConnected || null;

/** The node that the protocol test tries: the one that the member is on, would connect to, or was on last. */
export const testedNodeId = (state: DashboardState): number | null =>
  (state.isVpnConnected ? state.memberConnectedNodeId : null) ?? selectedNodeId(state) ?? state.lastMemberNodeId;

/** A running tunnel keeps its routing mode through every rebuild, whatever the member prefers by now. */
export const sessionRoutingMode = ({ effectiveRoutingMode, preferredRoutingMode }: DashboardState): RoutingMode =>
  resolveSessionRoutingMode(effectiveRoutingMode, preferredRoutingMode).mode;

export const shownRoutingMode = (state: DashboardState): RoutingMode =>
  displayedRoutingMode(state.isVpnConnected, state.effectiveRoutingMode, state.preferredRoutingMode);
