import { PROBE_HEADERS } from '@/utils/probes/records';
import {
  timedRequest,
  type RequestFailure,
  type RequestFailureKind,
  type RequestOutcome,
} from '@/utils/probes/request';

export const DOWNLOAD_BYTES = 1_048_576;
const HEAD_TIMEOUT_MS = 15_000;
/** Without a bound, one stalled body would hold up every later run. */
const BODY_TIMEOUT_MS = 15_000;

/** The numbers by which reports tell how a transfer ended. */
export const EXIT_CODES = {
  complete: 0,
  dns: 6,
  connection: 7,
  httpError: 22,
  timeout: 28,
  tls: 35,
  body: 56,
} as const;

export type Download = RequestOutcome<Uint8Array>;

/** Fetches the first MiB of an address. */
export function download(url: string, signal: AbortSignal): Promise<Download> {
  const headers = { ...PROBE_HEADERS, Range: `bytes=0-${DOWNLOAD_BYTES - 1}`, 'Cache-Control': 'no-cache' };
  return timedRequest(url, { headers, signal, timeoutMs: HEAD_TIMEOUT_MS }, (reply, timer) => {
    timer.restart(BODY_TIMEOUT_MS);
    return reply.bytes();
  });
}

/** A request that goes with its tunnel reads as one that ran out of time. */
export const isCutShort = (kind: RequestFailureKind) => kind === 'timeout' || kind === 'aborted';

export function exitCodeOf({ phase, kind }: RequestFailure): number {
  if (phase === 'body') return EXIT_CODES.body;
  if (isCutShort(kind)) return EXIT_CODES.timeout;
  return kind === 'dns' || kind === 'tls' ? EXIT_CODES[kind] : EXIT_CODES.connection;
}
