import type { ContentProbeSiteResult } from '@/utils/probes/records';
import type { DiagnosticProtocolId } from '@/utils/tunnel/engine';

/** In their order. A run that fails tells no further phase. */
export type IsolatedTestPhase =
  | 'building'
  | 'isolating'
  | 'installing'
  | 'connecting'
  | 'probing'
  | 'restoring'
  | 'done';

export interface IsolatedTestParams {
  protocol: DiagnosticProtocolId;
  /** Gives the node's profile: parsed, as a text, or as a request to the native builder. */
  buildBaseConfig: () => Promise<unknown>;
  nodeName?: string;
  nodeId: number;
  onProgress?: (phase: IsolatedTestPhase) => void;
}

export type IsolatedTestReason =
  | 'base-config-build-failed'
  | 'config-resolve-failed'
  | 'isolation-build-failed'
  | 'engine-init-failed'
  | 'set-profile-failed'
  | 'tunnel-open-failed'
  | 'tunnel-up-timeout'
  | 'probe-failed'
  | 'probe-suppressed-switch'
  | 'restore-failed';

export interface IsolatedTestResult {
  protocol: DiagnosticProtocolId;
  /** At least one site came through. */
  ok: boolean;
  /** The outbound that was tested, once it is known. */
  outboundTag?: string;
  startedAt: number;
  elapsedMs: number;
  /** Absent when the run went through all its phases, whatever the sites gave. */
  reason?: IsolatedTestReason;
  reasonDetail?: string;
  siteResults: ContentProbeSiteResult[];
}
