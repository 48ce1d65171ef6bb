import type { NodeLatencyMap } from '@/utils/nodes/latency';
import type { VisibleNode } from '@/utils/nodes/rows';
import type { ProtocolTestHost } from '@/utils/diagnostics/protocol-test';
import type { WarmResumePhase } from '../../inputs';
import type { DashboardState } from '../../state';
import type { NodeGroupSection } from './groups';

export interface BrandHeaderProps {
  /** Empty until it has been read. */
  deviceId: string;
  isVpnConnected: boolean;
  onOpenDiagnostics(): void;
}

export interface BannersProps {
  /** For how long traffic has seemed to leave beside the tunnel; null without the advisory. */
  android16PersistedMs: number | null;
  vendorReject: DashboardState['vendorReject'];
  isOffline: boolean;
  onOpenGuide(): void;
  onDismissVendorReject(): void;
}

/** What every status line is told. */
export interface StatusProps {
  reconnectState: DashboardState['reconnectState'];
  retryCount: number;
  isVpnBusy: boolean;
  connectedSeconds: number;
  formatDuration(seconds: number): string;
  /** Null or 0 unless a connect runs. */
  connectStartTime: number | null;
}

export interface TrafficStatsProps extends StatusProps {
  isConnected: boolean;
  /** The tunnel is down and being brought back, or seems to be down. */
  isRestoring?: boolean;
  isInitialSyncing?: boolean;
  isNetworkOffline?: boolean;
  softValidationState?: DashboardState['softValidationState'];
  warmResumePhase?: WarmResumePhase;
  downlinkTotal: number;
  uplinkTotal: number;
  formatBytes(bytes: number): string;
  ip: string;
  ipLoading: boolean;
}

export interface NodeListProps {
  nodes: readonly VisibleNode[];
  /** Without them the list groups `nodes` itself. */
  groupedNodes?: readonly NodeGroupSection[];
  selectedRegion: number | null;
  pendingRegion?: number | null;
  isConnected: boolean;
  isLoading: boolean;
  hasError: boolean;
  /** Must stay the same function, or every row redraws. */
  onSelect(nodeId: number): unknown;
  onRetry(): unknown;
  latencyMap?: NodeLatencyMap;
}

export interface ActionButtonProps {
  isConnected: boolean;
  isBusy: boolean;
  /** Of the connect button only. */
  isDisabled: boolean;
  onConnect(): void;
  onDisconnect(): void;
}

export interface SwitchButtonProps {
  /** Of the node to move to. */
  name: string;
  isVpnBusy: boolean;
  isSwitchingNode: boolean;
  switchDebouncing: boolean;
  onConfirm(): void;
}

export interface KickDeviceModalProps {
  visible: boolean;
  maxDevices: number;
  activeDevices: DashboardState['activeDevices'];
  onKick(deviceId: string): void;
  onClose(): void;
}

export interface UpgradeFormProps {
  visible: boolean;
  onClose(): void;
  onSuccess?(): void;
}

export interface MembershipProps {
  tier: string;
  speed: string;
  quota: string;
  /** Null unless the line is throttled. */
  throttle: string | null;
}

export interface SettingsView {
  membership: MembershipProps;
  /** Null where there is no quick sign-in to offer. */
  quickLogin: { enabled: boolean; onToggle(enabled: boolean): Promise<void> } | null;
  onOpenGuide(): void;
  onOpenLogs(): void;
  /** Null for a guest. */
  onLogout: (() => void) | null;
  diagnosedNodeId: number | null;
  protocolTest: ProtocolTestHost;
}

/** All that the dashboard of a brand without member sign-in shows and offers. */
export interface LegacyView {
  /** Also while a tunnel is being made sure of. */
  isConnected: boolean;
  header: BrandHeaderProps;
  banners: BannersProps;
  summary: TrafficStatsProps;
  freeTraffic: DashboardState['freeTraffic'];
  isSwitchingNode: boolean;
  nodeList: NodeListProps;
  /** Takes the place of the action button while another node waits for the switch. */
  switchButton: SwitchButtonProps | null;
  actionButton: ActionButtonProps;
  kickModal: KickDeviceModalProps;
  settings: SettingsView;
  logoutConfirm: { visible: boolean; isLoading: boolean; onConfirm(): void; onCancel(): void };
  /** Null on a brand that lets no guest make an account. */
  upgradeForm: UpgradeFormProps | null;
}
