/*
 * Decides whether and when the next attempt runs. Each request passes the guards, takes a number
 * from the episode's tally, and is either set on a timer or ends the episode. A failed attempt
 * comes back here through tryAgain with the same trigger, so guards, count and back-off apply to
 * it anew.
 */
import { captivePortalState } from '@/utils/captive-portal';
import { connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { MAX_ATTEMPTS, QUICK_RECONNECT_THRESHOLD } from '../limits';
import { askNative } from '../native-service';
import type { Supervision } from '../supervision';
import { isTunnelTaken } from '../tunnel-taken';
import type { ReconnectTrigger } from '../types';
import { executeReconnect } from './execute';

const BASE_DELAY_MS = 1_000;
const MAX_DELAY_MS = 30_000;
/**
 * The full width of the spread: 0.6 means up to 30 percent either way.
 */
const JITTER = 0.6;

function backoffDelayMs(attempt: number): number {
  // The base doubles from 1 000 ms: attempt 3 gives 4 000, and attempt 6 would give 32 000 but is
  // cut to 30 000. The spread comes after the cap, so attempt 3 waits 2 800 to 5 200 ms and a late
  // one up to 39 000. The floor lifts attempt 1 to at least 1 000.
  const base = Math.min(BASE_DELAY_MS * 2 ** (attempt - 1), MAX_DELAY_MS);
  return Math.max(BASE_DELAY_MS, Math.round(base + (Math.random() - 0.5) * JITTER * base));
}

/**
 * Foretold from the count alone: a force-full intent can still turn an attempt announced as quick
 * into a full one.
 */
const modeOf = (attempt: number) => (attempt <= QUICK_RECONNECT_THRESHOLD ? 'quick' : 'full');

/** Without a delay no attempt follows. */
function fireChurn(
  { episode, kept }: Supervision,
  trigger: ReconnectTrigger,
  delayMs: number | null,
) {
  const { attemptCount, churnCount } = episode.tally.counts;
  fireMarker('sprint57-reconnect-churn-trigger', {
    trigger,
    churn_count: churnCount,
    attempt_count: attemptCount,
    backoff_level: attemptCount - 1,
    backoff_delay_ms: delayMs,
    mode: modeOf(attemptCount),
    node_id: kept.nodeId,
    over_max: delayMs === null,
  });
}

function giveUp(supervision: Supervision, trigger: ReconnectTrigger): void {
  const message = `重連失敗：已嘗試 ${MAX_ATTEMPTS} 次`;
  fireChurn(supervision, trigger, null);
  // The marker has gone out by now in either case; the error log and the listener's call need a
  // true from the episode.
  if (!supervision.episode.giveUp(trigger)) return;
  logApp('error', `[ReconnectManager] ${message}`);
  supervision.tell((to) => to.onReconnectFailed?.(MAX_ATTEMPTS, message));
}

function yieldToCaptivePortal(supervision: Supervision, trigger: ReconnectTrigger): void {
  if (captivePortalState.noteGateSkip('schedule_reconnect')) {
    logApp('info', '[ReconnectManager] captive portal gate — 跳過重連排程', {
      trigger,
      phase: captivePortalState.getPhase(),
    });
  }
  // No trigger is heard in "detecting", and the portal may go away by itself.
  supervision.leaveDetecting(trigger);
  // It may have ended with its third failure, and the next ones lead to the next check.
  if (supervision.state === 'connected') connectionManager.resumeHeartbeat();
}

/** Counts an attempt and runs it after its back-off, or ends the episode when there have been too many. */
export function scheduleReconnect(supervision: Supervision, trigger: ReconnectTrigger): void {
  if (supervision.hasEnded) return;
  if (captivePortalState.isGateActive()) return yieldToCaptivePortal(supervision, trigger);
  if (isTunnelTaken()) return;
  void askNative('captivePortalEndpointsDownHint');

  // Counted only after the guards, so an ended supervision, a captive portal or a taken tunnel
  // uses up no attempt.
  const attempt = supervision.episode.tally.nextAttempt();
  // The attempt that goes over the limit is shown as the last allowed one.
  supervision.tell((to) => to.onAttemptChange?.(Math.min(attempt, MAX_ATTEMPTS), MAX_ATTEMPTS));
  if (attempt > MAX_ATTEMPTS) return giveUp(supervision, trigger);

  const delayMs = trigger === 'rotation' ? BASE_DELAY_MS : backoffDelayMs(attempt);
  logApp('info', '[ReconnectManager] 排程重連', { attempt, delayMs, mode: modeOf(attempt), trigger });
  fireChurn(supervision, trigger, delayMs);
  const tryAgain = () => scheduleReconnect(supervision, trigger);
  supervision.episode.attemptIn(delayMs, trigger, () => void executeReconnect(supervision, trigger, tryAgain));
}
