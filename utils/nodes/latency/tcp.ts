/*
 * Takes the time of a TCP connection through the native module and turns whatever goes wrong into
 * a short reason beside a null latency. What cannot be pinged is turned down before the native
 * call. A rejection is named by its code if that is listed, otherwise by the words of its message.
 */
import { boxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, errorMessage } from '@/utils/common/check';

const TCP_PING_TIMEOUT_MS = 5_000;

export interface TcpPingResult {
  latency: number | null;
  reason: string;
}

const REASONS_BY_CODE: ReadonlyMap<string, string> = new Map([
  ['TCP_PING_NO_UNDERLAY', 'tcp_no_underlay'],
  ['TCP_PING_ECONNRESET', 'tcp_reset'],
  ['TCP_PING_ECONNREFUSED', 'tcp_refused'],
  ['TCP_PING_ETIMEDOUT', 'tcp_timeout'],
  ['TCP_PING_EHOSTUNREACH', 'tcp_unreach'],
  ['TCP_PING_ENETUNREACH', 'tcp_unreach'],
  ['TCP_PING_TIMEOUT', 'tcp_timeout'],
  ['TCP_PING_ARGS', 'tcp_args'],
]);

type WordedReason = readonly [reason: string, words: RegExp];

const TIMEOUT: WordedReason = ['tcp_timeout', /timed?\s*out/i];
const BROKEN: readonly WordedReason[] = [
  ['tcp_reset', /reset/i],
  ['tcp_refused', /refused/i],
  ['tcp_unreach', /unreach|no route to host/i],
];

/** Names the cause of a failed connection, from the native code or else from the words of its message. */
export function tcpRejectCodeToReason(code: string, message: string): string {
  const known = REASONS_BY_CODE.get(code);
  if (known) return known;
  const isNative = code === 'TCP_PING_FAILED';
  // The first match wins, so "connection reset, timed out" is a reset under the general native
  // code and a timeout under an unlisted one.
  const causes = isNative ? [...BROKEN, TIMEOUT] : [TIMEOUT, ...BROKEN];
  return causes.find(([, words]) => words.test(message))?.[0] ?? (isNative ? 'tcp_failed' : 'tcp_throw');
}

/** Takes the time of a TCP connection outside the tunnel. */
export async function measureLatencyTcpConnect(host: string, port: number): Promise<TcpPingResult> {
  const failed = (reason: string): TcpPingResult => ({ latency: null, reason });
  const box = boxModule();
  if (!box?.tcpPing) return failed('skip_no_native');
  if (host === '') return failed('skip_empty_ip');
  // Written this way round it also catches NaN, which `port <= 0` would let through.
  if (!(port > 0)) return failed('skip_bad_port');
  try {
    const ms = asFiniteNumber(await box.tcpPing(host, port, TCP_PING_TIMEOUT_MS));
    // Zero is a valid time; a negative or non-numeric value is not.
    return ms !== null && ms >= 0 ? { latency: Math.round(ms), reason: 'tcp_ok' } : failed('tcp_bad_value');
  } catch (error) {
    // The thrown value may be anything, so both fields are checked before use, and the empty
    // object keeps the destructuring from throwing.
    const { code, message } = asRecord(error) ?? {};
    const text = typeof message === 'string' ? message : errorMessage(error);
    return failed(tcpRejectCodeToReason(typeof code === 'string' ? code : '', text));
  }
}
