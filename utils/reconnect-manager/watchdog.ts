import { systemClock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import type { Episode } from './episode';
import { MAX_ATTEMPTS, RECONNECTING_WATCHDOG_MS } from './limits';

/** Bounds each stay in "reconnecting". How many there are in an episode is bounded by its attempts. */
export function createWatchdog(episode: Episode, onGivenUp: (attempt: number, message: string) => void) {
  const timer = createTimerSlot(systemClock);

  function giveUp(): void {
    const elapsedMs = episode.reconnectingForMs;
    const { attemptCount } = episode.tally;
    fireMarker('sprint54-reconnecting-watchdog-escape', {
      wall_clock_since_reconnecting_ms: elapsedMs,
      escape_kind: 'attempt_hang',
      transitioned_to: 'failed',
      attempt_count: attemptCount,
      max_attempts: MAX_ATTEMPTS,
    });
    logApp('warn', '[ReconnectManager] reconnecting watchdog escape → failed', {
      wallClockSinceReconnectingMs: elapsedMs,
      escapeKind: 'attempt_hang',
      attemptCount,
    });
    if (!episode.giveUp('app_foreground')) return;
    onGivenUp(attemptCount, `重連逾時：reconnecting 停留 ${Math.round(elapsedMs / 1_000)}s 未完成`);
  }

  function arm(): void {
    if (episode.state !== 'reconnecting' || episode.hasEnded) timer.clear();
    else timer.set(RECONNECTING_WATCHDOG_MS, giveUp);
  }

  return {
    /** Call it at every change of state, and at a return to the app: the timer may have stood still meanwhile. */
    arm,
    clear: timer.clear,

    /** The episode has lasted too long, but the timer stood still with the phone. */
    isOverdue: (): boolean => episode.reconnectingForMs >= RECONNECTING_WATCHDOG_MS,
  };
}
