import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import type { PreflightDiagnosticResult, PreflightProbeResult, TlsTimingResult } from './types';

const shown = (value: string | number | null | undefined) => value ?? '-';

const state = ({ ok, latencyMs }: PreflightProbeResult) => `${ok ? 'ok' : 'FAIL'}(${latencyMs}ms)`;

const timing = ({ ok, first_byte_ms, total_ms, bytes_received = 0, error }: TlsTimingResult) =>
  `ok=${ok} first_byte=${shown(first_byte_ms)}ms total=${total_ms}ms bytes=${bytes_received} err=${shown(error)}`;

function logSummary(result: PreflightDiagnosticResult): void {
  const fields = [
    `phase=${result.phase}`,
    `dns_cf_doh:${state(result.dns_cf_doh)}`,
    `dns_google_doh:${state(result.dns_google_doh)}`,
    `dns_system:${state(result.dns_system_youtube)}`,
    `tcp_google:${state(result.tcp_google_443)}`,
    `tls_youtube:${state(result.tls_youtube)}`,
  ];
  logApp('info', `[PreflightDiagnostic] ${fields.join(' | ')}`, result);
}

function logTimings({ tls_timing_youtube, tls_timing_google }: PreflightDiagnosticResult): void {
  const line = `[TlsTiming] youtube ${timing(tls_timing_youtube)} | google ${timing(tls_timing_google)}`;
  logApp('info', line, { tls_timing_youtube, tls_timing_google });
}

function logPath({ packet_size_threshold, tcp_rtt_cf }: PreflightDiagnosticResult): void {
  const threshold = packet_size_threshold.find(({ ok }) => !ok)?.size ?? 'no_drop_in_8KB';
  const results = JSON.stringify(packet_size_threshold);
  logApp('info', `[PathMTU] threshold=${threshold} | results=${results}`, { packet_size_threshold });

  const { rtt_ms, jitter_ms, samples } = tcp_rtt_cf;
  const line = `[TcpInfo] cf rtt=${shown(rtt_ms)}ms jitter=${shown(jitter_ms)}ms samples=${JSON.stringify(samples)}`;
  logApp('info', line, { tcp_rtt_cf });
}

function recordVerdict({ phase, dns_poison_detect }: PreflightDiagnosticResult): void {
  const { verdict, carrierSlug, attributedCidr, note, systemIp, doHIp, controlIp, latencyMs } = dns_poison_detect;
  const answers = { systemIp, doHIp, controlIp };
  const fields = { phase, carrierSlug, ...answers, verdict, cidr: attributedCidr, note, latencyMs };
  const line = Object.entries(fields).map(([name, value]) => `${name}=${shown(value)}`);
  logApp('info', `[DnsPoisonDetect] ${line.join(' ')}`, { dns_poison_detect, phase });
  fireMarker('dns-poison-detect-fired', { phase, verdict, carrierSlug, attributedCidr, note, ...answers });
}

/** Leaves a run in the log, in the lines that support reads. */
export function recordRun(result: PreflightDiagnosticResult): void {
  logSummary(result);
  logTimings(result);
  logPath(result);
  recordVerdict(result);
}
