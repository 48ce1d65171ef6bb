/*
 * Sends HTTP requests to ports, DNS resolvers and web addresses, and turns each outcome into a
 * success or a classified failure. Ports and web targets share one HEAD request, for which an
 * error status still counts as reached; a resolver must also answer with an ok status. Failures
 * that the request layer reports become data in the results, so a caller can gather a whole list
 * of them without catching each one.
 */
import { DEFAULT_DOH_ENDPOINTS } from '@/settings/resolvers';
import {
  aRecordsUrl,
  ASK_FOR_DNS_JSON,
  readARecords,
  timedRequest,
  type RequestFailureKind,
} from '@/utils/probes/request';
import { describeHttpAnswer } from './report-text';
import type {
  BlockPattern,
  DnsProbeResult,
  DohAnswer,
  GfwProbeResult,
  GfwTarget,
  TcpFailureKind,
  TcpProbeResult,
  TcpProbeTarget,
} from './types';

const TCP_PROBE_TIMEOUT_MS = 8_000;
const DOH_PROBE_TIMEOUT_MS = 6_000;
const GFW_PROBE_TIMEOUT_MS = 6_000;

/**
 * Kinds without an entry, such as a TLS failure, become 'unknown' in probeGfwTarget. The pattern
 * is inferred from a single request.
 */
const BLOCK_PATTERNS: Partial<Record<RequestFailureKind, BlockPattern>> = {
  timeout: 'sni_block',
  reset: 'tcp_rst_injection',
  dns: 'dns_block',
  refused: 'connection_reset',
};

/** Any status proves that the other side was reached, and so does a redirect: where it leads is another question. */
async function knock(url: string, request: { timeoutMs: number; cleartext?: boolean }) {
  const outcome = await timedRequest(url, { method: 'HEAD', redirect: 'error', ...request }, (reply) => reply.status);
  const isRedirect = outcome.failed && outcome.kind === 'redirect';
  // With redirect set to 'error' a redirect arrives as a failure, so it is turned back into a
  // success here, with null in place of its status.
  return isRedirect ? { failed: false as const, value: null, elapsedMs: outcome.elapsedMs } : outcome;
}

function tcpFailureKind(kind: RequestFailureKind, tls: boolean): TcpFailureKind {
  if (kind === 'timeout') return 'connect_timeout';
  if (kind === 'refused') return 'connect_refused';
  // Only a TLS port can report a failed handshake; a reset or a DNS failure falls through to
  // network_error.
  return tls && kind === 'tls' ? 'tls_handshake_fail' : 'network_error';
}

export async function probeTcpTarget(target: TcpProbeTarget, timeoutMs = TCP_PROBE_TIMEOUT_MS): Promise<TcpProbeResult> {
  const { host, port, tls } = target;
  const outcome = await knock(`${tls ? 'https' : 'http'}://${host}:${port}/`, { timeoutMs, cleartext: !tls });
  // Spreading false adds no key. On a TLS port the flag follows the whole request, so a refused
  // connection also gives false.
  const facts = { target, durationMs: outcome.elapsedMs, ...(tls && { tlsHandshakeOk: !outcome.failed }) };
  if (!outcome.failed) {
    return { ...facts, status: 'success', errorMessage: `connected (${describeHttpAnswer(outcome.value)})` };
  }
  return { ...facts, status: 'failure', errorMessage: outcome.message, failureKind: tcpFailureKind(outcome.kind, tls) };
}

async function askResolver(dohEndpoint: string, hostname: string, timeoutMs: number): Promise<DohAnswer> {
  const url = aRecordsUrl(dohEndpoint, hostname);
  const request = { headers: ASK_FOR_DNS_JSON, timeoutMs };
  const outcome = await timedRequest(url, request, (reply) => (reply.ok ? reply.json() : null));
  const facts = { dohEndpoint, durationMs: outcome.elapsedMs };
  if (outcome.failed) return { ...facts, status: 'failure', errorMessage: outcome.message };
  if (!outcome.head.ok) return { ...facts, status: 'failure', errorMessage: `HTTP ${outcome.head.status}` };
  return { ...facts, status: 'success', ips: readARecords(outcome.value).sort() };
}

/** Asks all resolvers at once. Answers that differ hint at a hijacked one. */
export async function resolveHostViaDoh(
  hostname: string,
  endpoints = DEFAULT_DOH_ENDPOINTS,
  timeoutMs = DOH_PROBE_TIMEOUT_MS,
): Promise<DnsProbeResult> {
  const perDoh = await Promise.all(endpoints.map((endpoint) => askResolver(endpoint, hostname, timeoutMs)));
  // Failed resolvers add nothing to the set. Answers A,B and B,A were both sorted to A,B and leave
  // one entry, which means agreement; A,B beside A,C leaves two and flags an inconsistency. A
  // single answering resolver is enough to keep allFailed false.
  const answers = new Set(perDoh.flatMap((answer) => (answer.status === 'success' ? [answer.ips.join(',')] : [])));
  return { hostname, perDoh, inconsistencyDetected: answers.size > 1, allFailed: answers.size === 0 };
}

export async function probeGfwTarget(target: GfwTarget, timeoutMs = GFW_PROBE_TIMEOUT_MS): Promise<GfwProbeResult> {
  const outcome = await knock(target.url, { timeoutMs });
  const facts = { ...target, durationMs: outcome.elapsedMs };
  if (!outcome.failed) {
    return { ...facts, status: 'success', httpStatus: outcome.value, inferredPattern: 'no_block_or_off_gfw' };
  }
  const inferredPattern = BLOCK_PATTERNS[outcome.kind] ?? 'unknown';
  return { ...facts, status: 'failure', errorMessage: outcome.message, inferredPattern };
}
