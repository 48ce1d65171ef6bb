import type { DashboardInputs } from '../inputs';
import type { DashboardState } from '../state';

/** How the member's line stands. Pages look their words and colours up by it. */
export type LineState =
  | 'down'
  | 'connecting'
  | 'protected'
  /** The app has come back to the front, and asks the engine. */
  | 'checking'
  /** On its way to another node or routing mode, over the old tunnel. */
  | 'switching'
  /** The same, with no tunnel for the moment. */
  | 'crossing'
  /** The tunnel is down, or the node turns it away, and it is being brought back. */
  | 'restoring'
  /** The tunnel seems to be down, and nothing brings it back: the app asks the engine whether it is. */
  | 'unsure'
  /** The node turns the member away. */
  | 'unavailable'
  /** The same, and a new ticket is on its way. */
  | 'retrying'
  | 'disconnecting';

/** The member has a connection, even one that is being brought back. */
export const isHeldLine = (line: LineState): boolean => !['down', 'connecting', 'disconnecting'].includes(line);

/** The phone's traffic leaves by the node, whose address is then the phone's. */
export const isCarried = (line: LineState): boolean =>
  isHeldLine(line) && !['crossing', 'restoring', 'unsure'].includes(line);

export function lineOf(state: DashboardState, { warmResume: { phase } }: Pick<DashboardInputs, 'warmResume'>): LineState {
  if (state.running === 'close') return 'disconnecting';
  if (!state.isVpnConnected) {
    if (phase !== 'idle') return 'restoring';
    return state.running === 'connect' ? 'connecting' : 'down';
  }
  if (state.memberSwitchTarget !== null) return state.isTunnelAway ? 'crossing' : 'switching';
  if (phase === 'recovering') return 'restoring';
  if (state.isTunnelAway) return state.running === null ? 'unsure' : 'restoring';
  const isRetrying = state.rtAwaiting || state.rtRefreshing;
  if (state.lineUnavailable) return isRetrying ? 'retrying' : 'unavailable';
  if (isRetrying) return 'restoring';
  return phase === 'idle' || phase === 'hold' ? 'protected' : 'checking';
}
