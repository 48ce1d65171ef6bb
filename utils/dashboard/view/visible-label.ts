/*
 * Reduces the connection, sync, reconnect and resume signals to a single label. Several of them
 * can hold at once, so the order of the checks is the precedence, and moving one changes the
 * result for combined states.
 */
import type { WarmResumePhase } from '../inputs';
import type { DashboardState } from '../state';

export type DashboardVisibleLabel =
  | 'WarmResumeConfirming'
  | 'WarmResumeRecovering'
  | 'NetworkOffline'
  | 'InitialSyncing'
  | 'Detecting'
  | 'Reconnecting'
  | 'ReconnectFailed'
  | 'Connecting'
  | 'Disconnecting'
  | 'Connected'
  | 'ConnectedVerifying'
  | 'Disconnected';

export interface LabelInputs {
  isConnected: boolean;
  isVpnBusy: boolean;
  isInitialSyncing: boolean;
  isNetworkOffline: boolean;
  reconnectState: DashboardState['reconnectState'];
  softValidationState: DashboardState['softValidationState'];
  warmResumePhase?: WarmResumePhase;
}

/**
 * Leaves out the states that say nothing by themselves, such as idle and connected; they fall
 * through to the checks on the tunnel.
 */
const RECONNECT_LABELS: Partial<Record<LabelInputs['reconnectState'], DashboardVisibleLabel>> = {
  detecting: 'Detecting',
  reconnecting: 'Reconnecting',
  failed: 'ReconnectFailed',
};

/** What the member sees, in one word for logs and reports. */
export function deriveDashboardVisibleLabel(inputs: LabelInputs): DashboardVisibleLabel {
  const { isConnected, isVpnBusy, reconnectState, warmResumePhase = 'idle' } = inputs;
  // The hold phase counts as no resume, so a connected tunnel in it goes on to the checks below.
  if (isConnected && warmResumePhase !== 'idle' && warmResumePhase !== 'hold') {
    return warmResumePhase === 'recovering' ? 'WarmResumeRecovering' : 'WarmResumeConfirming';
  }
  if (inputs.isNetworkOffline && !isVpnBusy) return 'NetworkOffline';
  if (inputs.isInitialSyncing && !isConnected && !isVpnBusy && reconnectState === 'idle') return 'InitialSyncing';
  const reconnectLabel = RECONNECT_LABELS[reconnectState];
  if (reconnectLabel) return reconnectLabel;
  // Busy has no direction of its own: with a connection it means disconnecting, without one
  // connecting.
  if (isVpnBusy) return isConnected ? 'Disconnecting' : 'Connecting';
  if (!isConnected) return 'Disconnected';
  return inputs.softValidationState === 'verifying' ? 'ConnectedVerifying' : 'Connected';
}
