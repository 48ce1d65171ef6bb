/*
 * Measures the network path with timed HTTPS requests: one set varies the size of the body, the
 * other repeats a request to estimate round-trip time and jitter. Failures become entries in the
 * results, so one lost request does not spoil the others.
 */
import { RAW_TRACE_PAGE_URL } from '@/settings/public-ip';
import { timedRequest } from '@/utils/probes/request';
import type { PacketSizeResult, TcpRttResult } from './types';

const PACKET_PROBE_SIZES = [0, 500, 1_000, 1_400, 4_000, 8_000];
const PACKET_PROBE_TIMEOUT_MS = 5_000;
const TCP_RTT_SAMPLE_COUNT = 5;
const TCP_RTT_SAMPLE_TIMEOUT_MS = 2_000;

async function probePacketSize(size: number): Promise<PacketSizeResult> {
  // Size 0 sends no body and no POST, as a baseline. Each 'x' is one byte, so `size` is the body
  // alone, without headers.
  const options = { timeoutMs: PACKET_PROBE_TIMEOUT_MS, ...(size > 0 && { method: 'POST', body: 'x'.repeat(size) }) };
  const outcome = await timedRequest(RAW_TRACE_PAGE_URL, options, (reply) => reply.bytes());
  const result = { size, ok: !outcome.failed, latency_ms: outcome.elapsedMs };
  return outcome.failed ? { ...result, error: outcome.message.slice(0, 100) } : result;
}

/** A path that drops large packets lets the small requests through and loses the others. */
export function runPacketSizeThresholdProbe(): Promise<PacketSizeResult[]> {
  return Promise.all(PACKET_PROBE_SIZES.map(probePacketSize));
}

export async function probeTcpRtt(host: string, port: number): Promise<TcpRttResult> {
  const url = `https://${host}:${port}/cdn-cgi/trace`;
  const samples: number[] = [];
  // One request at a time, so that the samples do not compete with each other.
  while (samples.length < TCP_RTT_SAMPLE_COUNT) {
    const outcome = await timedRequest(url, { timeoutMs: TCP_RTT_SAMPLE_TIMEOUT_MS }, () => null);
    samples.push(outcome.failed ? -1 : outcome.elapsedMs);
  }
  // Drops the -1 of failed samples, and a time of 0 as well. Samples of 40, -1, 50, 60 and 42 give
  // a mean of 48 and a jitter of 20, while `samples` keeps all five.
  const times = samples.filter((ms) => ms > 0);
  if (times.length === 0) return { ok: false, samples };
  const mean = times.reduce((sum, ms) => sum + ms) / times.length;
  return { ok: true, rtt_ms: Math.round(mean), jitter_ms: Math.max(...times) - Math.min(...times), samples };
}
