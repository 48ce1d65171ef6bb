import type { IsolatedTestParams, IsolatedTestPhase, IsolatedTestResult } from '@/utils/diagnostics/isolated-test';
import type { DiagnosticProtocolId } from '@/utils/tunnel/engine';

/** What the page around the test tells it. */
export interface ProtocolTestHost {
  nodeId: number | null;
  nodeName: string | null;
  /** Each call costs a ticket, and another function is called anew: hand in one that stays the same. */
  buildBaseConfig: IsolatedTestParams['buildBaseConfig'] | null;
  isVpnBusy: boolean;
  isVpnConnected?: boolean;
  /** Without it there is no offer to connect again. */
  onReconnect?: () => void;
}

export type ProtocolRun =
  | { status: 'running'; phase: IsolatedTestPhase }
  | { status: 'success' | 'fail'; result: IsolatedTestResult };

export interface ProtocolTestState {
  /** The last run of each protocol that has had one. */
  runs: Partial<Record<DiagnosticProtocolId, ProtocolRun>>;
  /** While it is null every protocol may be tested; with an empty list none. */
  available: readonly DiagnosticProtocolId[] | null;
  /** A test has interrupted a connection, which has not come back since. */
  offersReconnect: boolean;
}

export const isTesting = ({ runs }: ProtocolTestState): boolean =>
  Object.values(runs).some(({ status }) => status === 'running');

/** What a test would be run on, or null when none can start now. */
export function nextSubject(state: ProtocolTestState, { nodeId, nodeName, buildBaseConfig }: ProtocolTestHost) {
  if (!buildBaseConfig || nodeId === null || nodeId <= 0 || isTesting(state)) return null;
  return { nodeId, buildBaseConfig, ...(nodeName !== null && { nodeName }) };
}
