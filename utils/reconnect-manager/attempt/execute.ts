/*
 * Carries one reconnect attempt from taking the switch lock to letting it go. A run rebuilds the
 * tunnel quickly or fully, verifies it and adopts it before the supervision is told that it is
 * connected. A failure is counted first; only when no working tunnel is left is the node blamed
 * and the next attempt asked for. The run's activity is asked again after the waits, so that an
 * overtaken attempt leaves the state of its successor alone.
 */
import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { verifyTunnel } from '../check/verify';
import { QUICK_RECONNECT_THRESHOLD } from '../limits';
import { adoptReconnectedTunnel } from '../rebuild/adopt';
import { fullReconnect } from '../rebuild/full';
import { quickReconnect } from '../rebuild/quick';
import { Run } from '../run';
import type { Supervision } from '../supervision';
import type { ReconnectTrigger } from '../types';
import { blameNode, countFailure } from './failure';

function takeForceFullIntent(supervision: Supervision): boolean {
  const excludeNodeId = supervision.takeForcedNodeSwitch();
  if (excludeNodeId === null) return false;
  logApp('info', '[ReconnectManager] 消費 force-full intent（出口層失敗換 node）', {
    excludeNodeId,
    downNodes: [...supervision.downNodes],
    attempt: supervision.episode.tally.attemptCount,
  });
  return true;
}

async function reconnect(run: Run, trigger: ReconnectTrigger): Promise<void> {
  const { supervision } = run;
  const attempt = supervision.episode.tally.attemptCount;
  run.fence();
  vedo().beginConnectAttempt();
  // The intent is asked for first, so it is taken even when the attempt count alone calls for a
  // full rebuild. In the other order the short circuit would leave it for a later attempt.
  const isFull = takeForceFullIntent(supervision) || attempt > QUICK_RECONNECT_THRESHOLD;
  await (isFull ? fullReconnect(run, trigger) : quickReconnect(run));
  vedo().noteConnectAttemptSucceeded();
  // The engine has already been told of success here. The throw leads to countFailure, which notes
  // the attempt as failed after all.
  if (!(await verifyTunnel(run))) throw new Error('重連後 tunnel 驗證仍失敗');
  await run.finish(adoptReconnectedTunnel(run));

  logApp('info', '[ReconnectManager] 重連成功', { attempt, trigger });
  supervision.setConnected(trigger);
  if (!run.isActive) return;
  connectionManager.resumeHeartbeat();
  supervision.tell((to) => to.onReconnect?.(0, trigger));
}

/** The tunnel that a rotation was to replace may well have outlived its failure. */
async function keepsWorkingTunnel(run: Run, trigger: ReconnectTrigger): Promise<boolean> {
  if (!(await verifyTunnel(run))) return false;
  await run.finish(adoptReconnectedTunnel(run));
  run.supervision.setConnected(trigger);
  if (run.isActive) connectionManager.resumeHeartbeat();
  return true;
}

async function attempt(run: Run, trigger: ReconnectTrigger, tryAgain: () => void): Promise<void> {
  try {
    await reconnect(run, trigger);
  } catch (error) {
    // A dead attempt must not count against the connection after it.
    if (!run.isActive) return;
    countFailure(run, error, trigger);
    // Only a rotation starts from a tunnel that may still work. If it does, blameNode and tryAgain
    // are both skipped, though the failure stays counted. A rejection in here passes to the catch
    // of executeReconnect.
    if (trigger === 'rotation' && (await keepsWorkingTunnel(run, trigger))) {
      return logApp('warn', '[ReconnectManager] 輪替預備失敗但既有 tunnel 仍可用，保留原連線', {
        error: errorMessage(error),
      });
    }
    blameNode(run.supervision, errorMessage(error));
    if (run.isActive) tryAgain();
  }
}

/** One attempt, under the switch lock. Refused the lock, it leaves the episode to the watchdog. Never rejects. */
export async function executeReconnect(supervision: Supervision, trigger: ReconnectTrigger, tryAgain: () => void) {
  const lock = connectionManager.tryAcquireSwitchLock(`reconnect:${trigger}`);
  // Zero means refused. Returning before the try keeps the finally from releasing a lock that this
  // call never had.
  if (lock === 0) {
    const facts = { trigger, attempt: supervision.episode.tally.attemptCount };
    return logApp('info', '[ReconnectManager] switch lock 已持有 — skip executeReconnect', facts);
  }
  const run = new Run(supervision);
  try {
    await attempt(run, trigger, tryAgain);
  } catch (error) {
    if (!run.isActive) return;
    logApp('error', '[ReconnectManager] working tunnel not adopted', { error: errorMessage(error) });
    // This schedules the next attempt after a delay of at least a second, so the finally has
    // released the lock by the time it is asked for again.
    tryAgain();
  } finally {
    connectionManager.releaseSwitchLock(lock);
  }
}
