export { createDiagnosticsFlow, isRunning, type DiagnosticPhase, type DiagnosticsState } from './flow';
export { probeGfwTarget, probeTcpTarget, resolveHostViaDoh } from './probes';
export { describeDohAnswer, describeHttpAnswer, formatReportAsText } from './report-text';
export { runFullDiagnostic } from './run';
export { backendDnsHostname, buildTcpProbeTargets } from './targets';
export type {
  DnsProbeResult,
  DohAnswer,
  FullDiagnosticOptions,
  FullDiagnosticReport,
  GfwProbeResult,
  GfwTarget,
  TcpProbeResult,
  TcpProbeTarget,
} from './types';
