import type { ThroughputCounters } from '@/utils/tunnel/engine';

/** The dashboard tells a real failure from an open question by these texts. */
export type SoftValidationReason =
  | 'service-probe-ok'
  | 'raw-ip-probe-ok'
  | 'throughput-delta-ok'
  | 'all-probes-failed'
  | 'same-ip-as-underlay'
  | 'unexpected-exit-ip'
  | 'unknown'
  | 'ip-signal-without-tunnel-evidence'
  | 'service-probe-ok-skip-allowlist'
  | 'throughput-delta-ok-skip-allowlist'
  | 'no-throughput-delta-skip-allowlist'
  | 'soft-validation-deadline'
  | `google-reach-gate-fail:${string}`
  | 'node-switch-in-flight'
  | 'vpn-probe-cancelled';

/** What a check of the tunnel's traffic found. */
export interface SoftValidationResult {
  status: 'verified' | 'unverified';
  reason: SoftValidationReason;
  /** The exit address that the check settled on. */
  ip: string | null;
  /** The address learned without name resolution. */
  rawIp: string | null;
  /** The engine's counters at the end of the check. */
  throughput: ThroughputCounters | null;
}

export interface SoftValidationOptions {
  /** For nodes whose exit cannot be listed in advance. */
  softValidationSkip?: boolean;
}
