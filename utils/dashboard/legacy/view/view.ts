/*
 * Builds the whole legacy dashboard as one plain object from state, inputs and actions.
 * `legacyView` works out the rows and the connection once and shares them with the list and
 * buttons, while helpers fill in the banners, the summary, the settings and the dialogs. The last
 * grouping is kept between calls, because the view is rebuilt on changes such as a clock tick that
 * leave the rows alone.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { keepLast } from '@/utils/common/keep-last';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';
import { getAndroid16LeakPersistenceState } from '@/utils/telemetry/android-update';
import { isVpnBusy } from '../../state';
import { formatBytes, formatDuration } from '../../view/byte-text';
import type { Sources } from '../../view/lane-view';
import { isHeldLine, lineOf } from '../../view/line';
import { allowanceTexts } from '../allowance';
import { shownRowsOf } from '../rows';
import { groupAndSortNodes } from './groups';
import { handleQuickLoginToggle } from './quick-login-switch';
import { testedNodeId } from './tested-node';
import type { BannersProps, LegacyView, NodeListProps, SettingsView, TrafficStatsProps } from './view-model';

const GUIDE_ROUTE = '/(app)/always-on-vpn-guide';

/** The list redraws for every new grouping. */
const groupsOf = keepLast((nodes: NodeListProps['nodes']) => groupAndSortNodes(nodes));

/**
 * The persistence figure is read only while the advisory is set and the VPN is connected. The
 * offline banner is held back during a warm resume, whereas the summary is told of the lost
 * network at once.
 */
function bannersOf({ state, inputs, actions }: Sources): BannersProps {
  const isAdvised = state.android16Advisory && state.isVpnConnected;
  return {
    android16PersistedMs: isAdvised ? getAndroid16LeakPersistenceState().persistedMs : null,
    vendorReject: state.vendorReject,
    isOffline: !state.isOnline && inputs.warmResume.phase === 'idle',
    onOpenGuide: () => inputs.router.push(GUIDE_ROUTE),
    onDismissVendorReject: actions.notices.dismissVendorReject,
  };
}

/**
 * `isConnected` is handed in so that the summary agrees with the list and the action button. The
 * spread of `trafficTotals` supplies the downlink and uplink totals.
 */
const summaryOf = ({ state, inputs }: Sources, isConnected: boolean): TrafficStatsProps => ({
  isConnected,
  isRestoring: ['restoring', 'unsure'].includes(lineOf(state, inputs)),
  isVpnBusy: isVpnBusy(state),
  isInitialSyncing: state.isInitialSyncing,
  isNetworkOffline: !state.isOnline,
  reconnectState: state.reconnectState,
  retryCount: state.retryCount,
  softValidationState: state.softValidationState,
  warmResumePhase: inputs.warmResume.phase,
  connectStartTime: state.connectStartTime,
  connectedSeconds: state.connectedSeconds,
  formatDuration,
  ...state.trafficTotals,
  formatBytes,
  ip: inputs.publicIp.ip,
  ipLoading: inputs.publicIp.isLoading,
});

/**
 * A guest gets neither quick sign-in nor logout; quick sign-in also needs biometrics to be
 * available. The throttle text is passed on only when the tier is marked as throttled. Without a
 * connection `diagnosedNodeId` is null, but the protocol test still gets the selected row.
 */
function settingsOf({ state, inputs, actions }: Sources): SettingsView {
  const { isVpnConnected } = state;
  const nodeId = testedNodeId(state);
  const { tier, speed, quotaCountdownText, throttleText } = allowanceTexts(state);
  // The returned promise never rejects, so the switch can await it without a catch.
  const onToggle = (enabled: boolean) => handleQuickLoginToggle(enabled, inputs);
  return {
    membership: { tier, speed, quota: quotaCountdownText, throttle: state.tierInfo.isThrottled ? throttleText : null },
    quickLogin: inputs.biometricAvailable && !inputs.isAnonymous ? { enabled: inputs.biometricEnabled, onToggle } : null,
    onOpenGuide: () => inputs.router.push(GUIDE_ROUTE),
    onOpenLogs: () => inputs.router.push('/(app)/logs'),
    onLogout: inputs.isAnonymous ? null : actions.close.handleLogout,
    diagnosedNodeId: isVpnConnected ? nodeId : null,
    protocolTest: {
      nodeId,
      nodeName: state.connectedNodeName || null,
      buildBaseConfig: actions.diagnose.buildDiagnosticBaseConfig,
      isVpnBusy: isVpnBusy(state),
      isVpnConnected,
    },
  };
}

/**
 * Hidden dialogs are described too; their `visible` flags come from the state. Only the upgrade
 * form can be null, on a brand whose features leave it out.
 */
function dialogsOf({ state, inputs, actions }: Sources): Pick<LegacyView, 'kickModal' | 'logoutConfirm' | 'upgradeForm'> {
  const upgradeForm = {
    visible: state.upgradeFormVisible,
    onClose: actions.notices.closeUpgradeForm,
    // Only shows the toast; hiding the form is left to `onClose`.
    onSuccess: () => inputs.showToast('账号创建成功！', 'success'),
  };
  return {
    kickModal: {
      visible: state.kickModalVisible,
      maxDevices: state.maxDevices,
      activeDevices: state.activeDevices,
      // `void` discards the action's result, as the handler's type promises nothing to wait for.
      onKick: (deviceId) => void actions.notices.handleKickDevice(deviceId),
      onClose: actions.notices.closeKickModal,
    },
    logoutConfirm: {
      visible: state.logoutConfirmVisible,
      isLoading: state.logoutBusy,
      onConfirm: () => void actions.close.confirmLogout(),
      onCancel: actions.close.cancelLogout,
    },
    upgradeForm: BRAND_FEATURES.enableAnonymousUpgrade ? upgradeForm : null,
  };
}

export function legacyView(sources: Sources): LegacyView {
  const { state, inputs, actions } = sources;
  const { isVpnConnected, isSwitchingNode, switchDebouncing, isLoading } = state;
  const isBusy = isVpnBusy(state);
  // Read once, so that the list, the switch button and the disabled state all go by the same rows.
  const { visibleNodes, listLatencyMap, shownSelectedRegion, pendingSwitchNode } = shownRowsOf(state, inputs);
  // A held line counts as connected here although `isVpnConnected` is false. The header and the
  // switch button go by the plain flag instead.
  const isConnected = isVpnConnected || isHeldLine(lineOf(state, inputs));
  // A pending node matters only while the VPN is connected; otherwise there is no switch button
  // and the action button keeps its place.
  const candidate = isVpnConnected ? pendingSwitchNode : null;
  // The list's two handlers are passed on as they are, because an arrow written here would be a
  // new function on every call and redraw all rows. The connect button is disabled while the VPN
  // is busy, while nodes load, and when there is no row to connect to.
  return {
    isConnected,
    header: { deviceId: state.deviceId, isVpnConnected, onOpenDiagnostics: actions.help.openDiagnostics },
    banners: bannersOf(sources),
    summary: summaryOf(sources, isConnected),
    freeTraffic: state.freeTraffic,
    isSwitchingNode,
    nodeList: {
      nodes: visibleNodes,
      groupedNodes: groupsOf(visibleNodes),
      latencyMap: listLatencyMap,
      selectedRegion: shownSelectedRegion,
      pendingRegion: state.pendingSwitchRegion,
      isConnected,
      isLoading,
      hasError: state.hasError,
      onSelect: actions.legacy.switchRegion,
      onRetry: actions.nodes.loadNodeList,
    },
    switchButton: candidate && {
      name: getPublicNodeDisplayName(candidate),
      isVpnBusy: isBusy,
      isSwitchingNode,
      switchDebouncing,
      onConfirm: actions.legacy.confirmPendingSwitchDebounced,
    },
    actionButton: {
      isConnected,
      isBusy,
      isDisabled: isBusy || isLoading || visibleNodes.length === 0,
      // The arrow calls the action without arguments, whatever the button passes to its handler.
      onConnect: () => void actions.connect.handleStart(),
      onDisconnect: () => void actions.close.handleStop(),
    },
    settings: settingsOf(sources),
    ...dialogsOf(sources),
  };
}
