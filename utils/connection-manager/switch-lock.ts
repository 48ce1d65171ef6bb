import { logApp } from '@/utils/logger';
import {
  acquireConnectionSwitchState,
  isConnectionSwitchInFlight,
  releaseConnectionSwitchState,
} from '@/utils/tunnel/connection-switch';

const SWITCH_LOCK_TAKEOVER_MS = 30_000;

let switchInFlightStartedAt = 0;

/** Keeps a reconnect and a node switch apart. Returns 0 when the lock is held; a holder that hangs loses it. */
export function tryAcquireSwitchLock(reason: string): number {
  const now = Date.now();
  if (isConnectionSwitchInFlight()) {
    const heldForMs = now - switchInFlightStartedAt;
    if (heldForMs <= SWITCH_LOCK_TAKEOVER_MS) {
      logApp('info', '[ConnectionManager] switch lock 已持有,skip', { reason, heldForMs });
      return 0;
    }
    logApp('warn', '[ConnectionManager] switch lock 超時接管', { reason, heldForMs });
  }
  switchInFlightStartedAt = now;
  return acquireConnectionSwitchState();
}

/** A holder that has lost the lock releases nothing. */
export function releaseSwitchLock(token: number): void {
  const startedAt = switchInFlightStartedAt;
  // Before the release, because one who hears of it may take the lock at once.
  switchInFlightStartedAt = 0;
  if (!releaseConnectionSwitchState(token)) switchInFlightStartedAt = startedAt;
}
