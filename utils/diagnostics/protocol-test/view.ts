/*
 * Derives the whole card from the flow's state and the page's host, and keeps nothing between
 * calls. The rows take availability and the last run per protocol, while the summary and the hints
 * look at all runs together. It has to be called again whenever either input changes.
 */
import type { ContentProbeSiteResult } from '@/utils/probes/records';
import type { DiagnosticProtocolId } from '@/utils/tunnel/engine';
import { isTesting, nextSubject, type ProtocolTestHost, type ProtocolTestState } from './state';
import { humaniseReason, NOT_ON_THIS_NODE, phaseLabel, PROTOCOLS } from './texts';

export interface ProtocolRow {
  id: DiagnosticProtocolId;
  label: string;
  title: string;
  description: string;
  isAvailable: boolean;
  canTest: boolean;
  /** Only while this protocol's test runs. */
  phase: string | null;
  /** Why its last test did not come to an end. */
  reason: string | null;
  sites: readonly ContentProbeSiteResult[];
}

function describeRows(state: ProtocolTestState, host: ProtocolTestHost): ProtocolRow[] {
  // The conditions shared by all rows: those of the flow itself, and a VPN that is not busy.
  const canStart = !host.isVpnBusy && nextSubject(state, host) !== null;
  return PROTOCOLS.map(({ id, label, description }) => {
    const run = state.runs[id];
    // A running test has no result yet, so the reason and sites of the run before vanish as soon
    // as a new one starts.
    const result = run?.status === 'running' ? undefined : run?.result;
    const isAvailable = state.available?.includes(id) ?? true;
    return {
      id,
      label,
      title: host.nodeName ? `${label}  ·  ${host.nodeName}` : label,
      description: isAvailable ? description : NOT_ON_THIS_NODE,
      isAvailable,
      canTest: canStart && isAvailable,
      phase: run?.status === 'running' ? phaseLabel(run.phase) : null,
      reason: result?.reason ? `測試未完成: ${humaniseReason(result.reason, result.reasonDetail)}` : null,
      sites: result?.siteResults ?? [],
    };
  });
}

/** All that the card of the protocol test shows. */
export function describeProtocolTest(state: ProtocolTestState, host: ProtocolTestHost) {
  // Running tests count on neither side: one passed and one running gives 1/1.
  const finished = Object.values(state.runs).filter(({ status }) => status !== 'running');
  const passed = finished.filter(({ status }) => status === 'success');
  const isAtRest = !isTesting(state);
  // A host that leaves `isVpnConnected` out counts as not connected.
  const canReconnect = host.onReconnect !== undefined && !host.isVpnBusy && !host.isVpnConnected;
  return {
    summary: finished.length > 0 ? `${passed.length}/${finished.length} 通過` : '連線有問題？展開可逐一測試協議找出原因',
    rows: describeRows(state, host),
    showsRestoreHint: isAtRest && finished.length > 0,
    showsReconnect: isAtRest && state.offersReconnect && canReconnect,
  };
}
