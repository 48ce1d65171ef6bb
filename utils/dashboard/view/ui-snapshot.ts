/*
 * Puts together what the dashboard's label says and what it rests on, and sends it as a marker. An
 * ordinary snapshot takes its grounds from the store and inputs; the member's own report first
 * asks the engine and lets its answer decide. The label trail watches the same inputs for changes,
 * and hands its recent transitions back for every snapshot.
 */
import { fireMarker } from '@/utils/fire-marker';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { liveMounts } from '../screens';
import { isVpnBusy } from '../state';
import { deriveDashboardVisibleLabel, type DashboardVisibleLabel, type LabelInputs } from './visible-label';

export interface LabelTransition {
  label: DashboardVisibleLabel;
  at_ms_since_mount: number;
  /**
   * Reads "init→" and the label for the first transition, and the old and new label after that.
   */
  cause: string;
}

/** What the label says of the screen as it is. */
export function shownLabelInputs({ store, inputs }: DashboardContext): LabelInputs {
  // The label trail joins these values into one string to notice a change. A field added here also
  // wakes the trail, and has to be a plain value, since objects would all read alike.
  const state = store.get();
  const { isVpnConnected, isOnline, isInitialSyncing, reconnectState, softValidationState } = state;
  return {
    isConnected: isVpnConnected,
    isVpnBusy: isVpnBusy(state),
    isInitialSyncing,
    isNetworkOffline: !isOnline,
    reconnectState,
    softValidationState,
    warmResumePhase: inputs.get().warmResume.phase,
  };
}

/** In a report of the member's own, the engine is right and the screen may be wrong. */
function engineLabelInputs(context: DashboardContext, nativeStatus: string | undefined): LabelInputs {
  // Any other status counts as not connected, including a missing one and a failed read.
  const isConnected = nativeStatus === 'started' || nativeStatus === 'connected';
  const { isNetworkOffline, softValidationState } = shownLabelInputs(context);
  return {
    isConnected,
    isVpnBusy: false,
    isInitialSyncing: false,
    isNetworkOffline,
    reconnectState: 'idle',
    softValidationState: isConnected ? softValidationState : 'idle',
  };
}

function buildUiStateSnapshot(
  context: DashboardContext,
  transitions: readonly LabelTransition[],
  trigger: string,
  cause: string,
  nativeStatus?: string,
) {
  const { store, held, clock, actions } = context;
  // This word alone chooses the engine's path, so it must match the trigger that
  // `emitManualReportSnapshot` passes.
  const isManual = trigger === 'manual_report';
  const label = isManual ? engineLabelInputs(context, nativeStatus) : shownLabelInputs(context);
  // Taken once for both times below: with 5000 ms of uptime and the last label at 4200 the
  // transition is 800 ms old. Without transitions it is the full uptime.
  const uptimeMs = clock.now() - held.mountedAtMs;
  // In a manual report `is_vpn_connected` follows the engine and `ui_is_vpn_connected` the store,
  // so a disagreement between them can be read from one snapshot.
  return {
    trigger,
    cause,
    visible_label: deriveDashboardVisibleLabel(label),
    is_initial_syncing: label.isInitialSyncing,
    is_vpn_connected: label.isConnected,
    is_vpn_busy: label.isVpnBusy,
    reconnect_state: label.reconnectState,
    is_network_offline: label.isNetworkOffline,
    is_soft_pending: label.softValidationState === 'verifying' || label.softValidationState === 'unverified',
    uptime_since_mount_ms: uptimeMs,
    mount_seq: held.mountSeq,
    live_mounts: liveMounts(),
    is_focused: held.isFocused,
    time_since_last_transition_ms: uptimeMs - (transitions.at(-1)?.at_ms_since_mount ?? 0),
    last_transitions: transitions,
    has_pending_native_apply: false,
    last_sync_outcome: actions.follow.lastSyncOutcome(),
    native_tunnel_status: nativeStatus ?? null,
    connection_truth_source: isManual ? 'native_tunnel' : 'dashboard_state',
    ui_is_vpn_connected: store.get().isVpnConnected,
    ui_reconnect_state: store.get().reconnectState,
  };
}

/**
 * The transitions come as a function because the trail replaces its array on each change; an array
 * taken here would stay as it was at the start.
 */
export function uiSnapshots(context: DashboardContext, transitions: () => readonly LabelTransition[]) {
  function emitUiStateSnapshot(trigger: string, cause: string, nativeStatus?: string): void {
    const snapshot = buildUiStateSnapshot(context, transitions(), trigger, cause, nativeStatus);
    fireMarker('sprint31-firstmount-ui-state-snapshot', snapshot);
  }
  return {
    emitUiStateSnapshot,
    async emitManualReportSnapshot(): Promise<void> {
      // A failed read becomes a status of its own, so the snapshot is still sent and shows why the
      // engine's state is missing.
      const status = await vedo().getStatus().catch(() => 'status_read_error');
      emitUiStateSnapshot('manual_report', 'log_reporter_manual', status);
    },
  };
}
