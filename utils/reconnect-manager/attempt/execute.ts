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
import { attemptUnderWay, underSwitchLock } from './lock';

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
  const isFull = takeForceFullIntent(supervision) || attempt > QUICK_RECONNECT_THRESHOLD;
  await (isFull ? fullReconnect(run, trigger) : quickReconnect(run));
  vedo().noteConnectAttemptSucceeded();
  if (!(await verifyTunnel(run))) throw new Error('重連後 tunnel 驗證仍失敗');
  await run.finish(adoptReconnectedTunnel(run));

  logApp('info', '[ReconnectManager] 重連成功', { attempt, trigger });
  supervision.setConnected(trigger);
  if (!run.isActive) return;
  connectionManager.resumeHeartbeat();
  supervision.tell((to) => to.onReconnect?.(0, trigger));
}

/** A working tunnel is kept: one that a rotation was to replace, or that an overtaken attempt has brought up. */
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
    countFailure(run.supervision, error, trigger);
    if (trigger === 'rotation' && (await keepsWorkingTunnel(run, trigger))) {
      return logApp('warn', '[ReconnectManager] 輪替預備失敗但既有 tunnel 仍可用，保留原連線', {
        error: errorMessage(error),
      });
    }
    blameNode(run.supervision, errorMessage(error));
    if (run.isActive) tryAgain();
  }
}

/** Refused the switch lock by a switch of nodes, an attempt leaves the episode to the watchdog. Never rejects. */
export async function executeReconnect(supervision: Supervision, trigger: ReconnectTrigger, tryAgain: () => void) {
  const run = new Run(supervision);
  const reason = `reconnect:${trigger}`;
  const reconnectUnlessWorking = async () =>
    (await keepsWorkingTunnel(run, trigger)) || (await attempt(run, trigger, tryAgain));
  try {
    if (await underSwitchLock(reason, () => attempt(run, trigger, tryAgain))) return;
    const overtaken = attemptUnderWay();
    if (overtaken) {
      await run.wait(overtaken);
      if (await underSwitchLock(reason, reconnectUnlessWorking)) return;
    }
    const facts = { trigger, attempt: supervision.episode.tally.attemptCount };
    logApp('info', '[ReconnectManager] switch lock 已持有 — skip executeReconnect', facts);
  } catch (error) {
    if (!run.isActive) return;
    logApp('error', '[ReconnectManager] working tunnel not adopted', { error: errorMessage(error) });
    tryAgain();
  }
}
