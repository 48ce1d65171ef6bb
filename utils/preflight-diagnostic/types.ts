export type PreflightPhase = 'pre-vpn' | 'post-vpn';

export interface PreflightProbeResult {
  ok: boolean;
  latencyMs: number;
  errorKind?: string;
  detail?: string;
}

export interface TlsTimingResult {
  ok: boolean;
  first_byte_ms?: number;
  total_ms: number;
  /** In characters. */
  bytes_received?: number;
  error?: string;
}

export interface PacketSizeResult {
  size: number;
  ok: boolean;
  latency_ms: number;
  error?: string;
}

export interface TcpRttResult {
  ok: boolean;
  rtt_ms?: number;
  jitter_ms?: number;
  /** -1 for one that failed. */
  samples: number[];
  error?: string;
}

export interface DnsPoisonVerdict {
  verdict: 'clean' | 'cnGfwPoison' | 'carrierHijack' | 'ambiguous';
  systemIp: string | null;
  doHIp: string | null;
  controlIp: string | null;
  carrierSlug?: string;
  latencyMs: number;
  fallbackTransport?: 'doh443' | 'doh-alt-port';
  secondaryControlUsed?: boolean;
  /** The range that the verdict rests on. */
  attributedCidr?: string;
  note?: string;
  errorKind?: string;
}

export interface PreflightDiagnosticResult {
  phase: PreflightPhase;
  /** ISO 8601; when the last probe had ended. */
  timestamp: string;
  dns_cf_doh: PreflightProbeResult;
  dns_google_doh: PreflightProbeResult;
  dns_system_youtube: PreflightProbeResult;
  tcp_google_443: PreflightProbeResult;
  tls_youtube: PreflightProbeResult;
  tls_timing_youtube: TlsTimingResult;
  tls_timing_google: TlsTimingResult;
  packet_size_threshold: PacketSizeResult[];
  tcp_rtt_cf: TcpRttResult;
  dns_poison_detect: DnsPoisonVerdict;
}
