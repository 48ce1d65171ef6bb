import type { OpenTunnelTcp } from '@/platform/native-modules';

export type TcpOutcome = 'ok' | 'refused' | 'reset' | 'timeout' | 'other';

const KINDS: readonly (readonly [TcpOutcome, RegExp])[] = [
  ['refused', /refused/i],
  ['reset', /reset/i],
  // Android names the time limit in every failure; it was the cause only where no other follows.
  ['timeout', /timed? ?out|after \d+ ?ms$/i],
];

const kindOf = ({ message }: Error): TcpOutcome => KINDS.find(([, words]) => words.test(message))?.[0] ?? 'other';

interface Target {
  readonly host: string;
  readonly port: number;
}

/** How an attempt to connect ends. The connection itself is closed again at once. */
export function attemptTcp(
  open: OpenTunnelTcp,
  { host, port }: Target,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<TcpOutcome> {
  return new Promise((resolve) => {
    const socket = open(host, port, timeoutMs);
    const timer = setTimeout(() => end('timeout'), timeoutMs);
    const abort = () => end('other');
    let isEnded = false;
    function end(outcome: TcpOutcome): void {
      if (isEnded) return;
      isEnded = true;
      clearTimeout(timer);
      signal.removeEventListener('abort', abort);
      resolve(outcome);
      socket.destroy();
    }
    signal.addEventListener('abort', abort);
    socket.on('connect', () => end('ok'));
    socket.on('timeout', () => end('timeout'));
    socket.on('error', (error) => end(kindOf(error)));
    socket.on('close', () => end('other'));
  });
}
