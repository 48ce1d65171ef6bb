/*
 * Asks the video CDN for the start of a synthetic playback URL and reports whether an answer came,
 * with its status and the time taken. The request runs under the VPN probe scope's signal.
 */
import { PROBE_HEADERS } from '@/utils/probes/records';
import { timedRequest } from '@/utils/probes/request';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { classifyFetchFailMode, type FetchFailMode } from '@/utils/probes/site';
import { syntheticUrl } from './playback-url';

const TIMEOUT_MS = 15_000;
/**
 * The range ends at an inclusive offset, so it covers 262,144 bytes, or 256 KiB.
 */
const HEADERS = { ...PROBE_HEADERS, Range: 'bytes=0-262143', 'Cache-Control': 'no-cache' };

export interface SegmentReachResult {
  url: string;
  reachable: boolean;
  httpCode?: number;
  failmode: 'ok' | FetchFailMode;
  elapsedMs: number;
}

/** Whether the video CDN answers at all; a refusal is an answer. Never rejects. */
export async function probeVideoSegmentReachability(): Promise<SegmentReachResult> {
  const url = syntheticUrl();
  const { signal } = getVpnProbeScope();
  // The status is all that is read, so a stalled body does not make the CDN unreachable.
  const outcome = await timedRequest(url, { headers: HEADERS, signal, timeoutMs: TIMEOUT_MS }, ({ status }) => status);
  const { elapsedMs } = outcome;
  if (outcome.failed) return { url, reachable: false, failmode: classifyFetchFailMode(outcome.kind), elapsedMs };
  return { url, reachable: true, httpCode: outcome.value, failmode: 'ok', elapsedMs };
}
