import { guarded } from '@/utils/common/guarded';
import type { Stop } from '@/utils/common/timers';
import { withTimerWindow } from '@/utils/tunnel/timer-window';

/** Enough for every step to run out of its time while the phone sleeps. */
const TIMER_WINDOW_MS = 420_000;

/** A test that fails early ends without having taken the tunnel, and leaves it as it was. */
type IsolatedTestMoment = 'takesTunnel' | 'ended';

let inFlight = false;
const listeners = new Set<(moment: IsolatedTestMoment) => void>();

/** While it is true, nobody else may open a tunnel or take the engine's for his own. */
export const isIsolatedTestInFlight = (): boolean => inFlight;

export function onIsolatedTest(listener: (moment: IsolatedTestMoment) => void): Stop {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const announce = (moment: IsolatedTestMoment): void =>
  listeners.forEach((listener) => guarded(() => listener(moment)));

export async function inOneFlight<T>(test: () => Promise<T>): Promise<T> {
  inFlight = true;
  try {
    // Timers stand still in the background. A test that stood still with them would leave the phone on its tunnel.
    return await withTimerWindow('isolated_test', TIMER_WINDOW_MS, test);
  } finally {
    inFlight = false;
    announce('ended');
  }
}
