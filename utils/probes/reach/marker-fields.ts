import type { ExitAxis } from '@/utils/probes/native';
import type { ReachProbeResult } from './probe';

export const CONTENT_REACH_MARKER = 'sprint47-content-reach-outcome';

const FAILURE_PHASES: Partial<Record<ReachProbeResult['failmode'], string>> = {
  dns_fail: 'dns',
  rst: 'tcp_connect',
  tls_alert: 'tls',
  timeout: 'timeout',
  timeout_body: 'timeout',
  network_fail: 'connect',
};

/** Where the exchange stopped. */
export function deriveWhatsappFailurePhase({ httpCode, failmode }: ReachProbeResult): string {
  return httpCode > 0 ? 'complete' : (FAILURE_PHASES[failmode] ?? 'unknown');
}

/** What every marker of a batch says. */
export function outcomeFields(result: ReachProbeResult, exit: ExitAxis) {
  return {
    label: result.label,
    http_code: result.httpCode,
    failmode: result.failmode,
    tls_handshake_class: result.tlsHandshakeClass,
    exit_code: result.exitCode,
    elapsed_ms: result.elapsedMs,
    exit_ip: exit.exitIp,
    exit_ip_class: exit.exitIpClass,
    egress_leg: exit.egressLeg,
  };
}

export function contentReachFields(result: ReachProbeResult, exit: ExitAxis) {
  return {
    ...outcomeFields(result, exit),
    host: result.host,
    dns_resolution_class: result.dnsResolutionClass,
    expected_blocked: result.expectedBlocked,
    redirect_chain_class: result.redirectChainClass,
    title_presence: result.titlePresence,
    title_len: result.titleLen,
    title_hash: result.titleHash,
  };
}

/** Of an endpoint of a messaging service. */
export function endpointFields(result: ReachProbeResult, exit: ExitAxis) {
  return {
    ...outcomeFields(result, exit),
    host: result.host,
    dns_resolution_class: result.dnsResolutionClass,
    failure_phase: deriveWhatsappFailurePhase(result),
    outbound_attribution_source: 'route_policy_derived_not_socket_measured',
    claim_boundary: 'endpoint_phase_failmode_not_app_usability',
  };
}
