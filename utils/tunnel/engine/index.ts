import type { TunnelEngine } from './types';

export {
  MEMBER_RT_CONN_ID_RE,
  MEMBER_RT_DENIED_LITERAL,
  MEMBER_RT_DNS_LINE_RE,
  MEMBER_RT_LINE_PREFILTER,
} from './log-text';
export { attachTierAllowedProtocols } from './tier-protocols';
export { computeThroughputSplitGained, type ThroughputSplitGain } from './throughput';
export type * from './types';

/** The engine session, or the way to one that is made when it is first asked for. */
type Joined = TunnelEngine | (() => TunnelEngine) | null;

let joined: Joined = null;

/** Called once at start by the engine's side, and by tests with an engine of their own. */
export function provideEngine(engine: Joined): void {
  joined = engine;
}

/** The one engine session. Services ask for it when they act, never while they load. */
export function vedo(): TunnelEngine {
  if (!joined) throw new Error('the tunnel engine has not been joined yet');
  return typeof joined === 'function' ? joined() : joined;
}
