import type { JsonRecord } from '@/utils/common/check';

type ConnectivityEventType =
  | 'connect_success'
  | 'connect_fail'
  | 'fallback_switch'
  | 'outbound_ban'
  | 'latency_report'
  | 'content_plane_probe'
  | 'diagnostic_auto_protocol_switch'
  | 'phase4_features_check'
  | 'experiment_observation'
  | 'slow_proxy_drop';

export interface ProbeBatchResult {
  protocol: string;
  ok: boolean;
  latencyMs?: number;
  errorKind?: string;
}

export interface ConnectivityEvent {
  eventType: ConnectivityEventType;
  /** 0 when no node is concerned. */
  nodeId?: number;
  protocol?: string;
  /** A latency, a duration or the length of a ban. */
  latencyMs?: number;
  errorCode?: string;
  deviceId?: string;
  experimentId?: string;
  variant?: string;
  outcome?: string;
  fromOutbound?: string;
  toOutbound?: string;
  probeBatch?: readonly ProbeBatchResult[];
}

/** The event as the backend takes it. */
export function toWire(clientEventId: string, event: ConnectivityEvent | JsonRecord): JsonRecord {
  return { clientEventId, ...event, platform: 'android' };
}
