import { systemClock, type Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { readTunnelAlive } from '@/utils/tunnel/alive';
import { vedo } from '@/utils/tunnel/engine';

const STATUS_TIMEOUT_MS = 3_000;

export type EngineState = 'up' | 'gone' | 'unknown';

const STATES: Partial<Record<string, EngineState>> = {
  started: 'up',
  connected: 'up',
  disconnected: 'gone',
  invalid: 'gone',
  notInitialized: 'gone',
};

async function readStatus(clock: Clock = systemClock): Promise<EngineState> {
  try {
    return STATES[await within(vedo().getStatus(), STATUS_TIMEOUT_MS, 'unknown', clock)] ?? 'unknown';
  } catch {
    return 'unknown';
  }
}

/** Whether a tunnel is up at this moment, which the system may have ended without a word. */
export async function readEngineState(clock: Clock = systemClock): Promise<EngineState> {
  const alive = await readTunnelAlive(clock);
  if (alive?.isRunning === false) return 'gone';
  const state = await readStatus(clock);
  // An engine that restarts knows nothing of the tunnel that its service keeps up.
  return alive && state === 'gone' ? 'unknown' : state;
}

/** Whether a request would surely leave past the tunnel, which has ended or is only on its way up. */
export async function isTunnelShut(clock?: Clock): Promise<boolean> {
  const alive = await readTunnelAlive(clock);
  if (!alive || alive.isConnected) return false;
  return !alive.isRunning || (await readStatus(clock)) !== 'up';
}
