import type { Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { vedo } from '@/utils/tunnel/engine';

const STATUS_TIMEOUT_MS = 3_000;
const UP: readonly string[] = ['started', 'connected'];

async function isEngineUp(clock: Clock): Promise<boolean> {
  try {
    return UP.includes(await within(vedo().getStatus(), STATUS_TIMEOUT_MS, 'unknown', clock));
  } catch {
    return false;
  }
}

/** The tunnel of this moment, which a measurement keeps hold of over its waits. */
export function presentTunnel(clock: Clock) {
  const scope = getVpnProbeScope();
  /** False once it was ended or replaced by the app, and while a switch is under way. */
  const isPresent = () => isVpnProbeScopeActive(scope) && !isConnectionSwitchInFlight();
  return {
    isPresent,
    /**
     * Asks the engine too, since the system may end a tunnel without a word. What is sent while the
     * engine cannot tell might leave from the member's own address, so that counts as not up.
     */
    isUp: async (): Promise<boolean> => isPresent() && (await isEngineUp(clock)) && isPresent(),
  };
}

export type Tunnel = ReturnType<typeof presentTunnel>;
