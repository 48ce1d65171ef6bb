import type { JsonRecord } from '@/utils/common/check';
import type { RotationPolicy } from '@/utils/nodes/rows';
import type { NativeReason, NodeBuildParams } from '@/utils/tunnel/engine';
import type { ColdStartProbeTarget } from './cold-start';

export type ReconnectState = 'idle' | 'connected' | 'detecting' | 'reconnecting' | 'suspended' | 'failed';

export type ReconnectTrigger = 'heartbeat' | 'network_change' | 'app_foreground' | 'rotation' | 'dns_death';

/** One node of either kind, or the pool of all VLESS rows. */
export type ReconnectMode = 'sk6' | 'vless_single' | 'vless_merged';

export type EngineProfile = string | JsonRecord;

/** A tunnel that has just been opened and is to be kept up. */
export interface SupervisedTunnel {
  profile: EngineProfile;
  nodeId: number;
  userId: number;
  connectionMode?: ReconnectMode;
  nodeName?: string;
  rotationPolicy?: RotationPolicy | null;
  expectedExitIps?: readonly string[];
  /** In seconds or milliseconds, as the ticket gave it. */
  profileSessionExpiresAt?: number | null;
  coldStartProbeTarget?: ColdStartProbeTarget | null;
  buildParams?: NodeBuildParams | null;
}

/** The node as the list shows it: the merged pool has its own id. */
export interface SupervisedNode {
  regionId: number;
  nodeName: string;
}

export type VpnConsentMeta = NativeReason;

export interface ReconnectCallbacks {
  onStateChange?(state: ReconnectState, trigger: ReconnectTrigger | undefined, attempt: number): void;
  onAttemptChange?(attempt: number, maxAttempts: number): void;
  onReconnect?(attempt: number, trigger: ReconnectTrigger): void;
  /** The tunnel is back, maybe on another node: after an episode, a recovery from "failed" or a captive resume. */
  onTunnelRestored?(node: SupervisedNode): void;
  /** A rebuild or a re-emit has opened the tunnel anew outside an episode. It may have been down just before. */
  onTunnelReloaded?(node: SupervisedNode): void;
  onReconnectFailed?(attempt: number, message: string): void;
  onVpnConsentRequired?(errorReason: string, meta: VpnConsentMeta): void;
  onQuotaExhausted?(message: string): void;
  onNodeDown?(nodeId: number): void;
}

export interface CaptiveResume {
  config: EngineProfile;
  profileSessionExpiresAt: number | null;
  buildParams?: NodeBuildParams | null;
}

export interface ReemitWish {
  forceProtocol: string;
  disabledTags: readonly string[];
  reason: string;
}

export interface ReemitResult {
  applied: boolean;
  reason: string;
  /** Null when no profile was built. */
  newBytes: number | null;
  oldBytes: number | null;
}

export type LegFailKind = 'rst' | 'timeout';
