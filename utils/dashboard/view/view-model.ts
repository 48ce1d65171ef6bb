import type { Animated } from 'react-native';
import type { NetworkTestItem } from '@/utils/diagnostics/network-test';
import type { MemberSubscription } from '@/utils/plans/subscription';
import type { RoutingMode } from '@/utils/routing/mode';
import type { WarmResumePhase } from '../inputs';
import type { LineState } from './line';

/** One entry of the server list. */
export interface ServerListNode {
  /** The node's id. */
  region: number;
  name: string;
  sub?: string;
  flag?: string;
  /** Only a plain false counts as not available. */
  available?: boolean;
}

/** The connected node, or the one that the next connect asks for. */
export interface CurrentNodeSummary {
  name: string;
  sub?: string;
  flag?: string;
  /** In ms; null without a measurement. */
  latency: number | null;
}

export interface VeltraneHomeProps {
  brandName: string;
  deviceId: string;
  line: LineState;
  isBusy: boolean;
  isInitialSyncing: boolean;
  /** A tap on connect waits for the service to say what there is to use. */
  isAskingTraffic?: boolean;
  isNetworkOffline: boolean;
  warmResumePhase?: WarmResumePhase;
  /** Scales the connect button. */
  confirmationScale?: Animated.Value;
  connectedSeconds: number;
  formatDuration: (seconds: number) => string;
  ip: string | null;
  ipLoading: boolean;
  /** Bytes of this session. */
  uplinkTotal: number;
  downlinkTotal: number;
  formatBytes: (bytes: number) => string;
  showFreeTraffic: boolean;
  freeTraffic: { remainingMb: number; nextExpiresAt: string | null } | null;
  /** What belongs on the traffic card could not be read. */
  freeTrafficError: boolean;
  /** Nobody knows yet whether the member has a plan: the place of its traffic stays quiet. */
  isPlanAwaited?: boolean;
  /** What is left of the plan's period; it takes the place of the free traffic. */
  periodQuota?: { amountText: string; exhausted: boolean } | null;
  bestNodeLatency: number | null;
  currentNode: CurrentNodeSummary | null;
  manualPick?: boolean;
  /** Why a tap on the connect button would be refused. */
  blockedHint?: string;
  pendingSyncHint?: { text: string; onAction?: () => void } | null;
  onConnect: () => void;
  onDisconnect: () => void;
  /** Absent while the member has a running plan, or may have one. */
  onOpenRedeem?: () => void;
  onOpenRecords?: () => void;
  /** The way to the service's community chat; no page draws a control for it. */
  showReservation?: boolean;
  onOpenReservation?: () => void;
  onOpenSettings: () => void;
  onOpenServers: () => void;
  /** Null shows the announcement button too; only an unset value hides it. */
  announcementMemberToken?: string | null;
}

export interface VeltraneServerListProps {
  nodes: readonly ServerListNode[];
  /** The node picked by hand; null while the choice is left to the app. */
  manualRegion: number | null;
  connectedRegion: number | null;
  /** Latencies in ms by node id. */
  latencyMap: Readonly<Record<number, number>>;
  isConnected: boolean;
  onSelect: (region: number) => unknown;
  onSmartSelect: () => unknown;
  onBack: () => void;
  onOpenSettings: () => void;
  loading?: boolean;
  loadFailed?: boolean;
  onRetry?: () => unknown;
  switchingRegion?: number | null;
  /** Holds the ids of the nodes whose latency cannot be measured. */
  healthMap?: Readonly<Record<number, string>>;
}

export interface MemberFacts {
  tier: string;
  speed: string;
  quota: string;
  quotaExhausted: boolean;
  isQuotaUnread?: boolean;
  /** As last read; null while nobody knows of one. */
  subscription: MemberSubscription | null;
}

export interface VeltraneSettingsPageProps {
  member: MemberFacts;
  onClose: () => void;
  onHome: () => void;
  onServers: () => void;
  onAlwaysOn: () => void;
  onLogs: () => void;
  onRegenConfig: () => unknown;
  onOpenDeviceManagement?: () => void;
  onOpenStore?: () => void;
  onOpenOrders?: () => void;
  onOpenReservation?: () => void;
  onOpenNetworkTest?: () => void;
  /** Name of the routing mode in force. */
  connectionModeLabel?: string;
  onOpenConnectionMode?: () => void;
}

export interface VeltraneConnectionErrorProps {
  serverName: string;
  serverSub?: string;
  latency: number | null;
  onReconnect: () => void;
  onSwitchServer: () => void;
  onFeedback: () => void;
  onBack: () => void;
}

export interface VeltraneFeedbackProps {
  /** The key of the chosen kind of problem. */
  type: string;
  onChangeType: (key: string) => void;
  text: string;
  onChangeText: (text: string) => void;
  maxLen?: number;
  diagnostics: { deviceId: string; appVersion: string; server: string; status: string };
  /** The feedback is on its way, and can be neither changed nor sent again. */
  submitting?: boolean;
  onSubmit: () => void;
  onBack: () => void;
}

export interface VeltraneNetworkTestProps {
  passCount: number;
  totalCount: number;
  lastCheckedAt: string;
  items: readonly NetworkTestItem[];
  testing?: boolean;
  offline?: boolean;
  onRetest: () => void;
  onBack: () => void;
  /** Absent, it disables its card. */
  onOpenDiagnostics?: () => void;
}

export interface VeltraneConnectionModePageProps {
  current: RoutingMode;
  /** The mode that a running switch moves to. */
  pendingTarget: RoutingMode | null;
  showNextConnectHint: boolean;
  onSelect: (mode: RoutingMode) => void;
  onBack: () => void;
}
