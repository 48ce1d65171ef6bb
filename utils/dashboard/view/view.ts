/*
 * Derives what the dashboard shows from its state, inputs and actions. dashboardView picks one
 * page builder and, if an overlay is open, one overlay builder from two tables keyed by the state.
 * The builders only read: they combine the plan and traffic helpers below with what the lane's
 * view supplies about nodes and the account, and return fresh props at each call. Handlers are
 * handed on by reference, apart from two overlay handlers that need a wrapper.
 */
import { BRAND_FEATURES, brandDisplayName, versionLabel } from '@/utils/brand';
import { formatQuotaBytes } from '@/utils/plans/quota';
import { formatExpiryCountdown, formatTrafficMb } from '@/utils/plans/redeem';
import { subscriptionKnown } from '@/utils/plans/subscription';
import type { ProtocolTestHost } from '@/utils/diagnostics/protocol-test';
import { NO_PUBLIC_IP } from '@/utils/probes/public-ip';
import { ROUTING_MODE_COPY } from '@/utils/routing/mode';
import { connectGateOf, currentQuotaView, isPeriodQuotaActive, isPlanUnread, isSubscribed, isUsageUnread } from '../plan/derived';
import { isVpnBusy, shownRoutingMode, type DashboardState } from '../state';
import { formatBytes, formatDuration } from './byte-text';
import type { Sources } from './lane-view';
import { isHeldLine, lineOf } from './line';
import type {
  VeltraneConnectionErrorProps,
  VeltraneConnectionModePageProps,
  VeltraneFeedbackProps,
  VeltraneHomeProps,
  VeltraneNetworkTestProps,
  VeltraneServerListProps,
  VeltraneSettingsPageProps,
} from './view-model';

/** Pages get the actions themselves: a handler made anew would redraw them on every tick. */
export type PageView =
  | { name: 'home'; props: VeltraneHomeProps }
  | { name: 'servers'; props: VeltraneServerListProps }
  | { name: 'settings'; props: VeltraneSettingsPageProps };

/**
 * The name tells the variants apart. The network test carries a second part beside its props, the
 * host for the protocol test, which works on a node and not on the list of checks.
 */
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

/**
 * Stands for an amount that is still expected, whereas UNREAD stands for a reading that failed.
 */
const COUNTING = '统计中';
const UNREAD = '读取失败';
const UNKNOWN = '—';

/**
 * The order decides which hint wins: a running wait comes before the offer to change nodes, even
 * when both are set. Without a pending sync there is no hint.
 */
function pendingSyncHint({ state, actions }: Sources): VeltraneHomeProps['pendingSyncHint'] {
  const { memberPendingUi } = state;
  if (!memberPendingUi) return null;
  const { backoff, offerNodeSwitch } = memberPendingUi;
  // Carries no onAction, so a tap cannot send another request while the limit lasts.
  if (backoff?.kind === 'rate_limited') {
    return { text: `请求过于频繁 · 请等待 ${backoff.remainSec} 秒后再试` };
  }
  // Other kinds of wait can be overridden by the member, so the text invites a tap and the action
  // goes with it.
  if (backoff) {
    const text = `帐号连接设置同步中 · ${backoff.remainSec} 秒内不重发请求 · 点此仍要重试`;
    return { text, onAction: actions.connect.handleKeloPendingOverride };
  }
  if (!offerNodeSwitch) return { text: '帐号连接设置同步中 · 请稍候再试' };
  return { text: '帐号连接设置同步中 · 点此改用其他节点', onAction: actions.view.handleKeloOpenServers };
}

/** That no free traffic is left tells nothing to somebody who may have a plan. */
const isTelling = (state: DashboardState, { remainingMb }: { remainingMb: number }): boolean =>
  remainingMb > 0 || !isPlanUnread(state);

/** What was left at an earlier start stands in meanwhile. */
function freeTrafficOf(state: DashboardState): VeltraneHomeProps['freeTraffic'] {
  // Only a missing reading falls back to the older one. A fresh reading of 0 MB is kept, even if 5
  // MB were cached.
  const reading = state.freeTraffic ?? state.cachedFreeTraffic;
  // With 0 MB and a plan that is still unread this gives null, which homeProps then takes for an
  // error or for waiting, depending on whether an answer has come.
  if (!reading || !isTelling(state, reading)) return null;
  const { remainingMb, nextExpiresAt } = reading;
  return { remainingMb, nextExpiresAt: formatExpiryCountdown(nextExpiresAt) || null };
}

/** What is left of the plan's period; null for a member without such a plan. */
function periodQuotaOf(state: DashboardState): VeltraneHomeProps['periodQuota'] {
  // After a change of plan, missing usage is expected and reads as counting; otherwise it reads as
  // failed. Neither case claims that the quota is exhausted.
  if (isUsageUnread(state)) return { amountText: state.planChangedAt === null ? UNREAD : COUNTING, exhausted: false };
  const quota = currentQuotaView(state);
  if (!isPeriodQuotaActive(quota)) return null;
  // The text and the flag are independent: an amount that cannot be formatted reads as counting,
  // while exhausted still comes from the quota view.
  return { amountText: formatQuotaBytes(quota.availableBytes) ?? COUNTING, exhausted: quota.exhausted };
}

/** A service that tells of the free traffic, but not of the plan, must not keep a member from entering a code. */
const isPlanAwaited = ({ subscription, usageData, freeTraffic }: DashboardState): boolean =>
  !(subscriptionKnown(subscription) && usageData) && !freeTraffic;

/**
 * The plan, the free traffic and the waiting are worked out once, because several props depend on
 * them and must agree with one another.
 */
function homeProps(sources: Sources): VeltraneHomeProps {
  const { state, inputs, actions } = sources;
  const { publicIp, warmResume } = inputs;
  const periodQuota = periodQuotaOf(state);
  const freeTraffic = freeTrafficOf(state);
  // Looks at the service's own answers and not at a cached balance. With 5 MB cached, the page
  // stops showing that it waits, yet entering a code stays unavailable.
  const isAwaited = isPlanAwaited(state);
  // True once an answer or a failure has arrived, not as soon as a request is under way. It
  // divides a missing balance into an error (true) and waiting (false).
  const hasAsked = state.freeTraffic !== null || state.freeTrafficFailed;
  // Two spreads stand among the named fields, so their place matters: a field of the same name
  // above a spread would be overwritten by it, and one below would win. The records button follows
  // the plan: usage with a period quota, the redeem records without one.
  return {
    brandName: brandDisplayName(),
    deviceId: state.deviceId,
    line: lineOf(state, inputs),
    isBusy: isVpnBusy(state),
    isInitialSyncing: state.isInitialSyncing,
    isAskingTraffic: state.isAskingTraffic,
    isNetworkOffline: !state.isOnline,
    warmResumePhase: warmResume.phase,
    confirmationScale: warmResume.confirmationScale,
    connectedSeconds: state.connectedSeconds,
    formatDuration,
    ip: publicIp.ip === NO_PUBLIC_IP ? null : publicIp.ip,
    ipLoading: publicIp.isLoading,
    ...state.trafficTotals,
    formatBytes,
    showFreeTraffic: BRAND_FEATURES.promoCode,
    showReservation: BRAND_FEATURES.reservation,
    freeTraffic,
    freeTrafficError: isUsageUnread(state) || (freeTraffic === null && hasAsked),
    isPlanAwaited: isAwaited && freeTraffic === null && !hasAsked,
    periodQuota,
    currentNode: sources.actions.lane.view.currentNode(sources),
    ...sources.actions.lane.view.home(sources),
    blockedHint: connectGateOf(state).hintText ?? undefined,
    pendingSyncHint: pendingSyncHint(sources),
    onConnect: actions.connect.handleKeloConnect,
    onDisconnect: actions.view.disconnect,
    onOpenRedeem: isSubscribed(state) || isAwaited ? undefined : actions.view.openRedeemInput,
    onOpenRecords: periodQuota ? actions.view.openUsage : actions.view.openRedeemRecords,
    onOpenReservation: actions.view.openReservation,
    onOpenSettings: actions.view.openKeloSettings,
    onOpenServers: actions.view.handleKeloOpenServers,
    announcementMemberToken: inputs.token,
  };
}

function serverListProps(sources: Sources): VeltraneServerListProps {
  const { state, inputs, actions } = sources;
  // The lane's list comes first, so the fields written out below take precedence. Whether the
  // member counts as connected is judged from the line, not from the bare connection flag.
  return {
    ...sources.actions.lane.view.serverList(sources),
    isConnected: isHeldLine(lineOf(state, inputs)),
    onBack: actions.view.goHome,
    onOpenSettings: actions.view.openKeloSettings,
    loading: state.isLoading,
    loadFailed: state.hasError,
    onRetry: actions.nodes.loadNodeList,
    switchingRegion: state.memberSwitchTarget,
  };
}

function memberCard(sources: Sources): VeltraneSettingsPageProps['member'] {
  const { state } = sources;
  const { freeTraffic, subscription } = state;
  const periodQuota = periodQuotaOf(state);
  const { tier, speed } = sources.actions.lane.view.account(sources);
  // Uses the service's reading alone, without the cached balance that the home page accepts, so
  // the card shows a dash until the service has answered.
  const free = freeTraffic && isTelling(state, freeTraffic) ? formatTrafficMb(freeTraffic.remainingMb) : UNKNOWN;
  // A period quota has a text whenever it exists, even a failed or counting one, so the free
  // traffic appears only for a member without such a quota.
  return {
    tier,
    speed,
    quota: periodQuota?.amountText ?? free,
    quotaExhausted: periodQuota?.exhausted ?? false,
    isQuotaUnread: isUsageUnread(state),
    subscription,
  };
}

function settingsProps(sources: Sources): VeltraneSettingsPageProps {
  const { state, actions } = sources;
  // The label and the handler for the connection mode come together or not at all: spreading false
  // adds no key, and the page then receives neither.
  return {
    member: memberCard(sources),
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

/** Neither connected any more nor always the one that the next connect asks for. */
const failedNode = (sources: Sources) => sources.actions.lane.view.currentNode(sources, sources.state.failedNodeId);

function connectionErrorProps(sources: Sources): VeltraneConnectionErrorProps {
  const { actions } = sources;
  // The lookup can come back empty, for example when the failed node is no longer known. The
  // screen then shows a dash and no latency, and its buttons still work.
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
  // Stays null when the node is unknown. The dash is put in for display alone, further down.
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
    // Submits the node name or null, not the dash on screen, so a placeholder does not end up in
    // the report as if it were a server.
    onSubmit: () => void actions.help.submitFeedback(server),
    onBack: actions.view.closeOverlay,
  };
}

function networkTestProps({ state, actions }: Sources): VeltraneNetworkTestProps {
  const items = state.networkTestItems;
  // The counts come from the same items that are listed, so they cannot disagree: three items of
  // which two are ok give 2 of 3, and an empty list gives 0 of 0.
  return {
    passCount: items.filter(({ ok }) => ok).length,
    totalCount: items.length,
    lastCheckedAt: state.lastCheckedAt,
    items,
    testing: state.networkTesting,
    offline: !state.isOnline,
    // Drops the promise, so the button's handler returns nothing to its caller.
    onRetest: () => void actions.help.runNetworkTest(),
    onBack: actions.view.closeOverlay,
    onOpenDiagnostics: actions.help.openDiagnostics,
  };
}

/**
 * The tested node need not be the connected one: the lane may name the node that the member wants
 * or was on last. The config builder is passed on as it is, because a new function at each redraw
 * would look like a changed host.
 */
function protocolTestHost(sources: Sources): ProtocolTestHost {
  const { state, actions } = sources;
  return {
    nodeId: sources.actions.lane.view.testedNodeId(sources),
    nodeName: state.connectedNodeName || null,
    buildBaseConfig: actions.diagnose.buildDiagnosticBaseConfig,
    isVpnBusy: isVpnBusy(state),
    isVpnConnected: state.isVpnConnected,
    onReconnect: actions.connect.handleKeloConnect,
  };
}

function connectionModeProps({ state, actions }: Sources): VeltraneConnectionModePageProps {
  // The current mode and the pending target are separate, so a switch under way can be shown
  // beside the mode that still holds. The hint about the next connect appears only without a
  // tunnel.
  return {
    current: shownRoutingMode(state),
    pendingTarget: state.pendingTarget,
    showNextConnectHint: !state.isVpnConnected,
    onSelect: actions.switch.handleKeloSelectRoutingMode,
    onBack: actions.view.closeOverlay,
  };
}

/**
 * The keys are the values of the state's page. Holding functions instead of finished views means
 * that only the chosen page is built.
 */
const PAGES = {
  home: (sources: Sources): PageView => ({ name: 'home', props: homeProps(sources) }),
  servers: (sources: Sources): PageView => ({ name: 'servers', props: serverListProps(sources) }),
  settings: (sources: Sources): PageView => ({ name: 'settings', props: settingsProps(sources) }),
};

/**
 * As with the pages, the keys are the overlay values of the state; a new overlay needs an entry
 * here and a variant in OverlayView.
 */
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
  // The page is built even while an overlay covers it, so it is up to date once the overlay
  // closes. A null overlay passes through as null.
  return { page: PAGES[page](sources), overlay: overlay && OVERLAYS[overlay](sources) };
}
