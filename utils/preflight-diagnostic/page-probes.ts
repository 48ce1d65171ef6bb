import { CAPTIVE_CHECK_HOST } from '@/settings/preflight';
import { decodeInTurn } from '@/utils/common/long-text';
import { fireMarker } from '@/utils/fire-marker';
import { PROBE_HEADERS } from '@/utils/probes/records';
import { timedRequest, type RequestFailure } from '@/utils/probes/request';
import { failedProbe } from './failure';
import type { PreflightProbeResult, TlsTimingResult } from './types';

const TLS_PROBE_TIMEOUT_MS = 10_000;
const TLS_TIMING_TIMEOUT_MS = 10_000;
const IN_TUNNEL_RESOLVE_TIMEOUT_MS = 10_000;
const HEADERS_MARKER = 'sprint27-2.0.31-a2-preflight-headers-applied';

/** The dashboard knows a time-out by this very text, whatever its length was. */
const reasonOf = ({ timedOut, message }: RequestFailure) => (timedOut ? 'aborted-30s-timeout' : message);

const askStatus = (url: string, timeoutMs: number, signal?: AbortSignal) =>
  timedRequest(url, { timeoutMs, signal, headers: PROBE_HEADERS }, ({ status }) => status);

/** Whether the site answers over TLS. A refusal of its own is an answer. */
export async function probeTlsHttps(url: string): Promise<PreflightProbeResult> {
  fireMarker(HEADERS_MARKER, { site: 'probeTlsHttps', url });
  const outcome = await askStatus(url, TLS_PROBE_TIMEOUT_MS);
  if (outcome.failed) return failedProbe({ ...outcome, message: reasonOf(outcome) });
  const status = outcome.value;
  return { ok: status > 0 && status < 500, latencyMs: outcome.elapsedMs, detail: `HTTP ${status}` };
}

export async function probeTlsTiming(url: string): Promise<TlsTimingResult> {
  fireMarker(HEADERS_MARKER, { site: 'probeTlsTiming', url });
  const options = { timeoutMs: TLS_TIMING_TIMEOUT_MS, headers: PROBE_HEADERS };
  const outcome = await timedRequest(url, options, (reply) => reply.bytes());
  const times = { ...(outcome.headMs !== null && { first_byte_ms: outcome.headMs }), total_ms: outcome.elapsedMs };
  if (outcome.failed) return { ok: false, ...times, bytes_received: 0, error: reasonOf(outcome).slice(0, 200) };
  // Only now: the time that a phone takes to decode a page says nothing of the network.
  const page = await decodeInTurn(outcome.value);
  return { ok: outcome.head.ok, ...times, bytes_received: page.length };
}

/** Whether a name resolves and its host answers, with whatever status. */
export async function probeInTunnelDomainResolve(
  host: string = CAPTIVE_CHECK_HOST,
  signal?: AbortSignal,
): Promise<{ ok: boolean; httpCode: number | null }> {
  const outcome = await askStatus(`https://${host}/`, IN_TUNNEL_RESOLVE_TIMEOUT_MS, signal);
  return !outcome.failed && outcome.value > 0 ? { ok: true, httpCode: outcome.value } : { ok: false, httpCode: null };
}
