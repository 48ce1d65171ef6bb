/*
 * Flattens the outcome of one native request into a marker, together with the node and protocol it
 * belongs to.
 */
import { fireMarker } from '@/utils/fire-marker';
import type { ProbedNode } from '@/utils/probes/records';

const HINT_CHARS = 64;

interface CronetProbeResult {
  host: string;
  httpCode?: number;
  durationMs: number;
  failmode: string;
  exitCode: number;
  errorHint?: string;
}

/** Reports a request that was sent through the native part's own network stack. */
export function onCronetProbeResult({ result, nodeId, protocol }: ProbedNode & { result: CronetProbeResult }): void {
  // A missing code or hint stays undefined instead of becoming 0 or a text, so it cannot pass for
  // a real answer.
  fireMarker('sprint31-cronet-probe-outcome', {
    host: result.host,
    http_code: result.httpCode,
    duration_ms: result.durationMs,
    failmode: result.failmode,
    exit_code: result.exitCode,
    error_hint: result.errorHint?.slice(0, HINT_CHARS),
    nodeId,
    protocol,
    platform: 'android',
  });
}
