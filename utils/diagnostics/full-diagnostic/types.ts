export interface TcpProbeTarget {
  label: string;
  protocol: string;
  host: string;
  port: number;
  tls: boolean;
}

export type TcpFailureKind = 'connect_timeout' | 'connect_refused' | 'tls_handshake_fail' | 'network_error';

export type TcpProbeResult = {
  target: TcpProbeTarget;
  durationMs: number;
  /** Absent for a plain port. */
  tlsHandshakeOk?: boolean;
  /** After a success it names the status that was answered. */
  errorMessage: string;
} & ({ status: 'success' } | { status: 'failure'; failureKind: TcpFailureKind });

/** One resolver's answer for one name. Its addresses are sorted as text. */
export type DohAnswer = { dohEndpoint: string; durationMs: number } & (
  | { status: 'success'; ips: string[] }
  | { status: 'failure'; errorMessage: string }
);

export interface DnsProbeResult {
  hostname: string;
  perDoh: DohAnswer[];
  inconsistencyDetected: boolean;
  allFailed: boolean;
}

export interface GfwTarget {
  label: string;
  url: string;
}

export type BlockPattern = 'sni_block' | 'tcp_rst_injection' | 'dns_block' | 'connection_reset' | 'unknown';

export type GfwProbeResult = GfwTarget & { durationMs: number } & (
    /** Null when it answered with a redirect. */
    | { status: 'success'; httpStatus: number | null; inferredPattern: 'no_block_or_off_gfw' }
    | { status: 'failure'; errorMessage: string; inferredPattern: BlockPattern }
  );

export interface FullDiagnosticReport {
  /** The start of the run, ISO 8601 in UTC. */
  timestamp: string;
  platform: 'android';
  appVersion?: string;
  tcpProbes: TcpProbeResult[];
  dnsProbes: DnsProbeResult[];
  gfwProbes: GfwProbeResult[];
  tracerouteAvailable: false;
  mtuAvailable: false;
}

export type Battery = 'tcp' | 'dns' | 'gfw';

export interface FullDiagnosticOptions {
  tcpTargets: readonly TcpProbeTarget[];
  dnsHostnames?: readonly string[];
  gfwTargets?: readonly GfwTarget[];
  appVersion?: string;
  onProgress?: (phase: Battery, completed: number, total: number) => void;
}
