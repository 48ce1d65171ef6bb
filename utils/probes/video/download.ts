/*
 * Requests the start of an address under separate limits for head and body, and maps a failed
 * request to an exit code.
 */
import { EXIT_CODES, PROBE_HEADERS } from '@/utils/probes/records';
import { isCutShort, timedRequest, type RequestFailure, type RequestOutcome } from '@/utils/probes/request';

export const DOWNLOAD_BYTES = 1_048_576;
const HEAD_TIMEOUT_MS = 15_000;
/** Without a bound, one stalled body would hold up every later run. */
const BODY_TIMEOUT_MS = 15_000;

export type Download = RequestOutcome<Uint8Array>;

/** Fetches the first MiB of an address. */
export function download(url: string, signal: AbortSignal): Promise<Download> {
  const headers = { ...PROBE_HEADERS, Range: `bytes=0-${DOWNLOAD_BYTES - 1}`, 'Cache-Control': 'no-cache' };
  return timedRequest(url, { headers, signal, timeoutMs: HEAD_TIMEOUT_MS }, (reply, timer) => {
    // Replaces what is left of the head's limit: a head after 1 s and then silence end at 16 s.
    timer.restart(BODY_TIMEOUT_MS);
    return reply.bytes();
  });
}

export function exitCodeOf({ phase, kind }: RequestFailure): number {
  // Comes first, so a timeout within the body counts as a receive error and not as a timeout.
  if (phase === 'body') return EXIT_CODES.receive;
  if (isCutShort(kind)) return EXIT_CODES.timeout;
  return kind === 'dns' || kind === 'tls' ? EXIT_CODES[kind] : EXIT_CODES.connection;
}
