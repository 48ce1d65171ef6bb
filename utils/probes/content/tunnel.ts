import type { Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { vedo } from '@/utils/tunnel/engine';

const STATUS_TIMEOUT_MS = 3_000;
const STATES: Partial<Record<string, 'up' | 'gone'>> = {
  started: 'up',
  connected: 'up',
  disconnected: 'gone',
  invalid: 'gone',
  notInitialized: 'gone',
};

async function readStatus(clock: Clock): Promise<string> {
  try {
    return await within(vedo().getStatus(), STATUS_TIMEOUT_MS, 'unknown', clock);
  } catch {
    return 'unknown';
  }
}

/** The tunnel of this moment, which a measurement keeps hold of over its waits. */
export function presentTunnel(clock: Clock) {
  const scope = getVpnProbeScope();
  /** False once the app has ended or replaced it, and while a switch is under way. */
  const isPresent = () => isVpnProbeScopeActive(scope) && !isConnectionSwitchInFlight();

  /** Asks the engine too: the system may end a tunnel without a word. */
  async function state(): Promise<'up' | 'gone' | 'unknown'> {
    const status = isPresent() ? await readStatus(clock) : 'disconnected';
    return isPresent() ? (STATES[status] ?? 'unknown') : 'gone';
  }

  return {
    isPresent,
    state,
    /** To be asked before anything is sent: while nobody knows, it might leave from the member's own address. */
    isUp: async (): Promise<boolean> => (await state()) === 'up',
  };
}

export type Tunnel = ReturnType<typeof presentTunnel>;
