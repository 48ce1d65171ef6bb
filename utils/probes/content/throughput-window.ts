import { fireMarker } from '@/utils/fire-marker';
import { getCurrentChosenLegTag } from '@/utils/probes/native';
import { PROBE_HEADERS, type ProbedNode } from '@/utils/probes/records';
import { timedRequest } from '@/utils/probes/request';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { THROUGHPUT_URL } from '@/utils/probes/video';

const SAMPLE_DELAYS_MS = [5000, 10_000, 30_000, 60_000];
const SAMPLE_TIMEOUT_MS = 2000;
const HEADERS = { ...PROBE_HEADERS, Range: 'bytes=0-262143', 'Cache-Control': 'no-cache' };

async function takeSample() {
  const options = { headers: HEADERS, timeoutMs: SAMPLE_TIMEOUT_MS, signal: getVpnProbeScope().signal };
  const outcome = await timedRequest(THROUGHPUT_URL, options, (reply) => reply.bytes());
  const bytes = outcome.failed ? 0 : outcome.value.length;
  const windowMs = Math.max(1, outcome.elapsedMs);
  return {
    chosen_leg_tag: getCurrentChosenLegTag(),
    bytes_received: bytes,
    first_byte_latency_ms: outcome.headMs ?? undefined,
    throughput_kbps: Math.round((bytes * 8) / windowMs),
    window_ms: windowMs,
    http_code: outcome.head?.status,
  };
}

/** Samples how the rate of a fresh tunnel develops over its first minute. `cancel` drops the samples still to come. */
export function startG5FirstConnectThroughputWindow(node: ProbedNode & { carrierSlug?: string }): { cancel(): void } {
  const connectedAt = Date.now();
  async function report(delayMs: number, index: number): Promise<void> {
    fireMarker('sprint31-first-connect-throughput-window', {
      time_since_connect_ms: Date.now() - connectedAt,
      ...(await takeSample()),
      sample_index: index,
      sample_target_delay_ms: delayMs,
      cold_start: index === 0,
      carrier_slug: node.carrierSlug,
      nodeId: node.nodeId,
      protocol: node.protocol,
    });
  }
  const timers = SAMPLE_DELAYS_MS.map((delayMs, index) => setTimeout(() => void report(delayMs, index), delayMs));
  return { cancel: () => timers.forEach((timer) => clearTimeout(timer)) };
}
