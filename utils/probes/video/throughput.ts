/*
 * Measures how fast the tunnel carries one download from the speed test host. The outcome of the
 * transfer is turned into bytes, a rate, a failure mode and an exit code, and the same figures go
 * into the returned result and a marker. The marker is fired for failed downloads too, and its tag
 * is one of those the readiness check counts.
 */
import { SPEED_TEST_HOST } from '@/settings/speed-test';
import { fireMarker } from '@/utils/fire-marker';
import { getCurrentChosenLegTag } from '@/utils/probes/native';
import { EXIT_CODES, type ProbedNode } from '@/utils/probes/records';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { download, DOWNLOAD_BYTES, exitCodeOf, type Download } from './download';

export const THROUGHPUT_MARKER = 'sprint31-tunnel-throughput-window';
export const THROUGHPUT_URL = `https://${SPEED_TEST_HOST}/__down?bytes=${DOWNLOAD_BYTES}`;
const LEAST_BYTES = 700_000;
const LEAST_KBPS = 700;
/** Reports carry it; the rate is that of the whole download. */
const WINDOW_MS = 10_000;
const LONGEST_HINT = 64;

export interface TunnelThroughputResult {
  url: string;
  chosenLegTag: string;
  httpCode?: number;
  bytesReceived: number;
  durationMs: number;
  /** The set-up of the connection counts in. */
  throughputKbps: number;
  windowMs: number;
  failmode: 'ok' | 'throughput_collapse' | 'cloudflare_blocked';
  /** Of the transfer alone: a complete refusal has 0. */
  exitCode: number;
}

/**
 * The status is judged first, so a download that got no response head counts as blocked, whatever
 * ended it. With status 200 or 206 both floors must be met: 699,999 bytes collapse at any rate.
 */
function judge(status: number | undefined, bytes: number, kbps: number): TunnelThroughputResult['failmode'] {
  if (status !== 200 && status !== 206) return 'cloudflare_blocked';
  return bytes >= LEAST_BYTES && kbps >= LEAST_KBPS ? 'ok' : 'throughput_collapse';
}

/**
 * A complete HTTP refusal gets no hint, as its transfer did not fail. A timeout outranks the
 * message, and an empty message falls back on the phase that failed.
 */
function errorHintOf(outcome: Download): string | undefined {
  if (!outcome.failed) return undefined;
  if (outcome.timedOut) return 'timeout';
  return outcome.message.slice(0, LONGEST_HINT) || (outcome.phase === 'body' ? 'body_read_failed' : 'unknown');
}

/** Downloads one MiB through the tunnel and tells the rate. Never rejects. */
export async function probeAxisBTunnelThroughput({ nodeId, protocol }: ProbedNode): Promise<TunnelThroughputResult> {
  const outcome = await download(THROUGHPUT_URL, getVpnProbeScope().signal);
  const httpCode = outcome.head?.status;
  const bytesReceived = outcome.failed ? 0 : outcome.value.length;
  // Bits per millisecond equal kilobits per second: 1,048,576 bytes in 4,000 ms give 2,097. The
  // floor of 1 ms keeps a zero duration from dividing.
  const throughputKbps = Math.round((bytesReceived * 8) / Math.max(outcome.elapsedMs, 1));
  const result: TunnelThroughputResult = {
    url: THROUGHPUT_URL,
    chosenLegTag: getCurrentChosenLegTag(),
    httpCode,
    bytesReceived,
    durationMs: outcome.elapsedMs,
    throughputKbps,
    windowMs: WINDOW_MS,
    failmode: judge(httpCode, bytesReceived, throughputKbps),
    exitCode: outcome.failed ? exitCodeOf(outcome) : EXIT_CODES.complete,
  };
  fireMarker(THROUGHPUT_MARKER, {
    axis: 'cloudflare_sustained',
    host: SPEED_TEST_HOST,
    chosen_leg_tag: result.chosenLegTag,
    http_code: httpCode,
    bytes_received: bytesReceived,
    duration_ms: result.durationMs,
    throughput_kbps: throughputKbps,
    window_ms: WINDOW_MS,
    failmode: result.failmode,
    exit_code: result.exitCode,
    error_hint: errorHintOf(outcome),
    nodeId,
    protocol,
  });
  return result;
}
