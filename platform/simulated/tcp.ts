import type { OpenTunnelTcp } from '../native-types';
import type { EngineHost } from './host';
import { keep } from './kept';
import type { Tunnel } from './tunnel';

/** What each kind of tunnel does with a connection, and when; a broken one stays silent. */
const ENDINGS = {
  ok: { afterMs: 40, error: null },
  slow: { afterMs: 4_500, error: null },
  unknown: { afterMs: 5, error: 'connect failed: ENETUNREACH (Network is unreachable)' },
  broken: null,
} as const;

type TcpWay = keyof typeof ENDINGS;

interface Script {
  /** One for each tunnel in turn; the last one stays. */
  ways: readonly TcpWay[];
  /** The count of opens at the tunnel that the first way is meant for. */
  firstOpen: number;
}

/** Raw connections through the played tunnel. A browser has none, until a test says how they end. */
export function createTunnelTcp({ clock, session }: EngineHost, tunnel: Tunnel) {
  const script = keep<Script>(session, 'veltrane.engine.tcp', { ways: [], firstOpen: 0 });

  const open: OpenTunnelTcp = () => {
    const { ways, firstOpen } = script.now;
    const turn = Math.min(Math.max(0, tunnel.state.now.opens - firstOpen), ways.length - 1);
    const ending = ENDINGS[ways[turn] ?? 'broken'];
    const listeners = new Map<string, (error: Error) => void>();
    const end = (error: string | null) => listeners.get(error === null ? 'connect' : 'error')?.(new Error(error ?? ''));
    const timer = ending && clock.setTimer(() => end(ending.error), ending.afterMs);
    return {
      on: (event: string, listener: (error: Error) => void) => void listeners.set(event, listener),
      destroy: () => void (timer !== null && clock.clearTimer(timer)),
    };
  };

  return {
    opener: (): OpenTunnelTcp | null => (script.now.ways.length > 0 ? open : null),

    play(...ways: readonly TcpWay[]): void {
      const { opens, status } = tunnel.state.now;
      script.change({ ways, firstOpen: status === 'connected' ? opens : opens + 1 });
    },
  };
}
