/*
 * Turns the connection manager's report of an unstable connection into a "heartbeat" trigger for
 * the supervision, through a callback slot that holds one listener.
 */
import type { Stop } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import type { Supervision } from '../supervision';
import { handleTrigger } from '../triggers';

export function subscribeHeartbeat(supervision: Supervision): Stop {
  const onUnstable = (failureCount: number) => {
    logApp('warn', '[ReconnectManager] 心跳失敗觸發', { failureCount });
    void handleTrigger(supervision, 'heartbeat');
  };
  connectionManager.onConnectionUnstable = onUnstable;
  return () => {
    // A later subscriber may hold the slot by now and must keep it.
    if (connectionManager.onConnectionUnstable === onUnstable) connectionManager.onConnectionUnstable = null;
  };
}
