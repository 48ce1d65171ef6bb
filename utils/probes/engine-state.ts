import { systemClock, type Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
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

/** Whether the engine runs a tunnel at this moment, which the system may have ended without a word. */
export async function readEngineState(clock: Clock = systemClock): Promise<EngineState> {
  try {
    return STATES[await within(vedo().getStatus(), STATUS_TIMEOUT_MS, 'unknown', clock)] ?? 'unknown';
  } catch {
    return 'unknown';
  }
}
