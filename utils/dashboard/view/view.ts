import { BRAND_FEATURES, brandDisplayName, versionLabel } from '@/utils/brand';
import { asTrimmedText } from '@/utils/common/check';
import type { MemberNode } from '@/utils/member-connection/connect';
import { pickLowestRttMemberNodeId } from '@/utils/member-connection/nodes';
import { formatQuotaBytes } from '@/utils/plans/quota';
import { formatExpiryCountdown, formatTrafficMb } from '@/utils/plans/redeem';
import type { ProtocolTestHost } from '@/utils/diagnostics/protocol-test';
import { NO_PUBLIC_IP } from '@/utils/probes/public-ip';
import { ROUTING_MODE_COPY } from '@/utils/routing/mode';
import type { DashboardActions } from '../actions';
import type { DashboardInputs } from '../inputs';
import { allowanceTexts } from '../legacy/allowance';
import { hasProbe } from '../nodes/probe-items';
import { connectGateOf, currentQuotaView, isPeriodQuotaActive, isSubscribed } from '../plan/derived';
import {
  isVpnBusy,
  manualNodeId,
  selectedNodeId,
  shownRoutingMode,
  testedNodeId,
  type DashboardState,
} from '../state';
import { formatBytes, formatDuration } from './byte-text';
import { rowValues } from './row-values';
import type {
  CurrentNodeSummary,
  ServerListNode,
  VeltraneConnectionErrorProps,
  VeltraneConnectionModePageProps,
  VeltraneFeedbackProps,
  VeltraneHomeProps,
  VeltraneNetworkTestProps,
  VeltraneServerListProps,
  VeltraneSettingsPageProps,
} from './view-model';

/** The server list and the settings get the actions themselves: a handler made anew would redraw them on every tick. */
export type PageView =
  | { name: 'home'; props: VeltraneHomeProps }
  | { name: 'servers'; props: VeltraneServerListProps }
  | { name: 'settings'; props: VeltraneSettingsPageProps };

export type OverlayView =
  | { name: 'connError'; props: VeltraneConnectionErrorProps }
  | { name: 'feedback'; props: VeltraneFeedbackProps }
  | { name: 'networktest'; props: VeltraneNetworkTestProps; protocolTest: ProtocolTestHost }
  | { name: 'connectionMode'; props: VeltraneConnectionModePageProps };

/** The page on screen, and what lies over it, each with all that it shows and offers. */
export interface DashboardView {
  page: PageView;
  overlay: OverlayView | null;
}

interface Sources {
  state: DashboardState;
  inputs: DashboardInputs;
  actions: DashboardActions;
}

/** Null for a member. Where there are rows, their values lie over those of a member's nodes. */
const ofRows = ({ state, inputs }: Sources) => (BRAND_FEATURES.memberAuthEnabled ? null : rowValues(state, inputs));

const COUNTING = '统计中';
const UNKNOWN = '—';

/** How members know a node. A blank name is none. */
function nameOf({ displayName, region }: MemberNode): { name: string; sub?: string } {
  const place = asTrimmedText(region);
  const name = asTrimmedText(displayName) ?? place ?? '会员节点';
  return { name, ...(place !== null && place !== name && { sub: place }) };
}

const latencyOf = ({ latencies }: DashboardInputs, nodeId: number) => latencies.latencyMap[nodeId]?.latency ?? null;

/** A tunnel that is being made sure of counts as up. */
const isShownConnected = ({ isVpnConnected }: DashboardState, { warmResume }: DashboardInputs) =>
  isVpnConnected || warmResume.phase !== 'idle';

function currentNode(sources: Sources, fallbackId: number | null = null): CurrentNodeSummary | null {
  const { state, inputs } = sources;
  const rows = ofRows(sources);
  if (rows) return rows.currentNode;
  // The system may have ended the tunnel: its node is then no longer what the member wants to know of.
  const connectedId = isShownConnected(state, inputs) ? state.memberConnectedNodeId : null;
  const shownId = connectedId ?? selectedNodeId(state) ?? fallbackId;
  const node = state.memberNodes.find(({ nodeId }) => nodeId === shownId);
  return node ? { ...nameOf(node), latency: latencyOf(inputs, node.nodeId) } : null;
}

function pendingSyncHint({ state, actions }: Sources): VeltraneHomeProps['pendingSyncHint'] {
  const { memberPendingUi } = state;
  if (!memberPendingUi) return null;
  const { backoff, offerNodeSwitch } = memberPendingUi;
  if (backoff?.kind === 'rate_limited') {
    return { text: `请求过于频繁 · 请等待 ${backoff.remainSec} 秒后再试` };
  }
  if (backoff) {
    const text = `帐号连接设置同步中 · ${backoff.remainSec} 秒内不重发请求 · 点此仍要重试`;
    return { text, onAction: actions.connect.handleKeloPendingOverride };
  }
  if (!offerNodeSwitch) return { text: '帐号连接设置同步中 · 请稍候再试' };
  return { text: '帐号连接设置同步中 · 点此改用其他节点', onAction: actions.view.handleKeloOpenServers };
}

function freeTrafficOf({ freeTraffic, cachedFreeTraffic }: DashboardState): VeltraneHomeProps['freeTraffic'] {
  const reading = freeTraffic ?? cachedFreeTraffic;
  if (!reading) return null;
  const { remainingMb, nextExpiresAt } = reading;
  return { remainingMb, nextExpiresAt: formatExpiryCountdown(nextExpiresAt) || null };
}

/** What is left of the plan's period; null for a member without such a plan. */
function periodQuotaOf(state: DashboardState): VeltraneHomeProps['periodQuota'] {
  const quota = currentQuotaView(state);
  if (!isPeriodQuotaActive(quota)) return null;
  return { amountText: formatQuotaBytes(quota.availableBytes) ?? COUNTING, exhausted: quota.exhausted };
}

function homeProps(sources: Sources): VeltraneHomeProps {
  const { state, inputs, actions } = sources;
  const { latencies, publicIp, warmResume } = inputs;
  const periodQuota = periodQuotaOf(state);
  const bestNodeId = pickLowestRttMemberNodeId(state.memberNodes, latencies.getRawLatencySnapshot());
  const freeTraffic = freeTrafficOf(state);
  return {
    brandName: brandDisplayName(),
    deviceId: state.deviceId,
    isConnected: isShownConnected(state, inputs),
    isBusy: isVpnBusy(state),
    disconnecting: state.disconnecting,
    isInitialSyncing: state.isInitialSyncing,
    isNetworkOffline: !state.isOnline,
    warmResumePhase: warmResume.phase,
    confirmationScale: warmResume.confirmationScale,
    isSwitching: state.memberSwitchTarget !== null,
    lineUnavailable: state.lineUnavailable,
    rtReconnecting: state.rtAwaiting || state.rtRefreshing,
    connectedSeconds: state.connectedSeconds,
    formatDuration,
    ip: publicIp.ip === NO_PUBLIC_IP ? null : publicIp.ip,
    ipLoading: publicIp.isLoading,
    ...state.trafficTotals,
    formatBytes,
    showFreeTraffic: BRAND_FEATURES.promoCode,
    showReservation: BRAND_FEATURES.reservation,
    freeTraffic,
    freeTrafficError: freeTraffic === null && state.freeTrafficFailed,
    periodQuota,
    bestNodeLatency: bestNodeId === null ? null : latencyOf(inputs, bestNodeId),
    currentNode: currentNode(sources),
    manualPick: manualNodeId(state) !== null,
    blockedHint: connectGateOf(state).hintText ?? undefined,
    pendingSyncHint: pendingSyncHint(sources),
    onConnect: actions.connect.handleKeloConnect,
    onDisconnect: () => void actions.close.handleUserDisconnect(),
    onOpenRedeem: isSubscribed(state) ? undefined : actions.view.openRedeemInput,
    onOpenRecords: periodQuota ? actions.view.openUsage : actions.view.openRedeemRecords,
    onOpenReservation: actions.view.openReservation,
    onOpenSettings: actions.view.openKeloSettings,
    onOpenServers: actions.view.handleKeloOpenServers,
    announcementMemberToken: inputs.token,
    ...ofRows(sources)?.home,
  };
}

const knownRows = new WeakMap<DashboardState['memberNodes'], readonly ServerListNode[]>();

/** One list for as long as the nodes stay the same: the page sorts every new one into countries. */
function rowsOf(memberNodes: DashboardState['memberNodes']): readonly ServerListNode[] {
  const known = knownRows.get(memberNodes);
  if (known) return known;
  const rows = memberNodes.map((node) => ({ region: node.nodeId, ...nameOf(node) }));
  knownRows.set(memberNodes, rows);
  return rows;
}

function serverListProps(sources: Sources): VeltraneServerListProps {
  const { state, inputs, actions } = sources;
  const { memberNodes } = state;
  const measured = memberNodes.flatMap(({ nodeId }) => {
    const latency = latencyOf(inputs, nodeId);
    return latency === null ? [] : [[nodeId, latency] as const];
  });
  const unmeasurable = memberNodes.filter((node) => !hasProbe(node));
  return {
    nodes: rowsOf(memberNodes),
    manualRegion: manualNodeId(state),
    connectedRegion: state.memberConnectedNodeId,
    latencyMap: Object.fromEntries(measured),
    isConnected: isShownConnected(state, inputs),
    onSelect: actions.switch.handleKeloSelectNode,
    onSmartSelect: actions.switch.handleKeloSmartSelect,
    onBack: actions.view.goHome,
    onOpenSettings: actions.view.openKeloSettings,
    loading: state.isLoading,
    loadFailed: state.hasError,
    onRetry: actions.nodes.loadNodeList,
    switchingRegion: state.memberSwitchTarget,
    healthMap: Object.fromEntries(unmeasurable.map(({ nodeId, health }) => [nodeId, health ?? 'unknown'])),
    ...ofRows(sources)?.serverList,
  };
}

function profileTexts({ accountProfile: profile }: DashboardState) {
  const limit = profile?.downloadLimitMbps;
  return {
    tier: profile ? profile.tierName : profile === null ? UNKNOWN : '确认中',
    speed: profile ? (limit ? `${limit} Mbps` : '不限速') : UNKNOWN,
  };
}

function memberCard(state: DashboardState): VeltraneSettingsPageProps['member'] {
  const { freeTraffic } = state;
  const periodQuota = periodQuotaOf(state);
  const { tier, speed } = BRAND_FEATURES.memberAuthEnabled ? profileTexts(state) : allowanceTexts(state);
  return {
    tier,
    speed,
    quota: periodQuota?.amountText ?? (freeTraffic ? formatTrafficMb(freeTraffic.remainingMb) : UNKNOWN),
    quotaExhausted: periodQuota?.exhausted ?? false,
  };
}

function settingsProps({ state, actions }: Sources): VeltraneSettingsPageProps {
  return {
    member: memberCard(state),
    onClose: actions.view.goHome,
    onHome: actions.view.goHome,
    onServers: actions.view.handleKeloOpenServers,
    onAlwaysOn: actions.view.openAlwaysOnGuide,
    onLogs: actions.view.openLogs,
    onRegenConfig: actions.view.regenerateConfig,
    onOpenDeviceManagement: actions.view.openDeviceManagement,
    onOpenStore: actions.view.openStore,
    onOpenOrders: actions.view.openOrders,
    onOpenReservation: actions.view.openReservation,
    onOpenNetworkTest: actions.help.openNetworkTest,
    ...(BRAND_FEATURES.connectionMode && {
      connectionModeLabel: ROUTING_MODE_COPY[shownRoutingMode(state)].name,
      onOpenConnectionMode: actions.view.openConnectionMode,
    }),
  };
}

/** A node that the app chose is not selected, and is no longer connected by now. */
const failedNode = (sources: Sources) => currentNode(sources, sources.state.lastMemberNodeId);

function connectionErrorProps(sources: Sources): VeltraneConnectionErrorProps {
  const { actions } = sources;
  const node = failedNode(sources);
  return {
    serverName: node?.name ?? UNKNOWN,
    serverSub: node?.sub,
    latency: node?.latency ?? null,
    onReconnect: actions.view.reconnectAfterError,
    onSwitchServer: actions.view.switchServerAfterError,
    onFeedback: actions.help.openFeedback,
    onBack: actions.view.dismissConnErrorOverlay,
  };
}

function feedbackProps(sources: Sources): VeltraneFeedbackProps {
  const { state, actions } = sources;
  const server = failedNode(sources)?.name ?? null;
  return {
    type: state.feedbackType,
    onChangeType: actions.help.setFeedbackType,
    text: state.feedbackText,
    onChangeText: actions.help.setFeedbackText,
    diagnostics: {
      deviceId: state.deviceId || UNKNOWN,
      appVersion: versionLabel(),
      server: server ?? UNKNOWN,
      status: state.isVpnConnected ? '已连接' : '未连接',
    },
    submitting: state.feedbackSending,
    onSubmit: () => void actions.help.submitFeedback(server),
    onBack: actions.view.closeOverlay,
  };
}

function networkTestProps({ state, actions }: Sources): VeltraneNetworkTestProps {
  const items = state.networkTestItems;
  return {
    passCount: items.filter(({ ok }) => ok).length,
    totalCount: items.length,
    lastCheckedAt: state.lastCheckedAt,
    items,
    testing: state.networkTesting,
    offline: !state.isOnline,
    onRetest: () => void actions.help.runNetworkTest(),
    onBack: actions.view.closeOverlay,
    onOpenDiagnostics: actions.help.openDiagnostics,
  };
}

function protocolTestHost(sources: Sources): ProtocolTestHost {
  const { state, actions } = sources;
  return {
    nodeId: ofRows(sources)?.testedNodeId ?? testedNodeId(state),
    nodeName: state.connectedNodeName || null,
    buildBaseConfig: actions.diagnose.buildDiagnosticBaseConfig,
    isVpnBusy: isVpnBusy(state),
    isVpnConnected: state.isVpnConnected,
    onReconnect: actions.connect.handleKeloConnect,
  };
}

function connectionModeProps({ state, actions }: Sources): VeltraneConnectionModePageProps {
  return {
    current: shownRoutingMode(state),
    pendingTarget: state.pendingTarget,
    showNextConnectHint: !state.isVpnConnected,
    onSelect: actions.switch.handleKeloSelectRoutingMode,
    onBack: actions.view.closeOverlay,
  };
}

const PAGES = {
  home: (sources: Sources): PageView => ({ name: 'home', props: homeProps(sources) }),
  servers: (sources: Sources): PageView => ({ name: 'servers', props: serverListProps(sources) }),
  settings: (sources: Sources): PageView => ({ name: 'settings', props: settingsProps(sources) }),
};

const OVERLAYS = {
  connError: (sources: Sources): OverlayView => ({ name: 'connError', props: connectionErrorProps(sources) }),
  feedback: (sources: Sources): OverlayView => ({ name: 'feedback', props: feedbackProps(sources) }),
  networktest: (sources: Sources): OverlayView => ({
    name: 'networktest',
    props: networkTestProps(sources),
    protocolTest: protocolTestHost(sources),
  }),
  connectionMode: (sources: Sources): OverlayView => ({ name: 'connectionMode', props: connectionModeProps(sources) }),
};

export function dashboardView(sources: Sources): DashboardView {
  const { page, overlay } = sources.state;
  return { page: PAGES[page](sources), overlay: overlay && OVERLAYS[overlay](sources) };
}
