import type { Clock } from '@/utils/common/clock';
import { readEngineState, type EngineState } from '@/utils/probes/engine-state';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';

/** The tunnel of this moment, which a measurement keeps hold of over its waits. */
export function presentTunnel(clock: Clock) {
  const scope = getVpnProbeScope();
  /** False once the app has ended or replaced it, and while a switch is under way. */
  const isPresent = () => isVpnProbeScopeActive(scope) && !isConnectionSwitchInFlight();

  /** Asks the engine too: the system may end a tunnel without a word. */
  async function state(): Promise<EngineState> {
    const engine = isPresent() ? await readEngineState(clock) : 'gone';
    return isPresent() ? engine : 'gone';
  }

  return {
    isPresent,
    state,
    /** To be asked before anything is sent: while nobody knows, it might leave from the member's own address. */
    isUp: async (): Promise<boolean> => (await state()) === 'up',
  };
}

export type Tunnel = ReturnType<typeof presentTunnel>;
