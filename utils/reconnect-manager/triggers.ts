import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { scheduleReconnect } from './attempt/schedule';
import { runResumeRepairLadder } from './check/resume-ladder';
import { verifyTunnel } from './check/verify';
import { adoptReconnectedTunnel, reportFoundTunnel } from './rebuild/adopt';
import { markNodeDown } from './reports';
import { Run } from './run';
import type { Supervision } from './supervision';
import { isTunnelTaken } from './tunnel-taken';
import type { ReconnectState, ReconnectTrigger } from './types';

/** In the others the next return to the foreground checks the tunnel. */
const NETWORK_SWITCH_STATES: readonly ReconnectState[] = ['connected', 'detecting', 'reconnecting', 'failed'];

/** Without a check, counting on from the given attempt. */
export function reconnectNow(supervision: Supervision, trigger: ReconnectTrigger, attemptCount: number): void {
  if (isTunnelTaken()) return;
  supervision.episode.beginCheck(trigger);
  supervision.episode.tally.countFrom(attemptCount);
  scheduleReconnect(supervision, trigger);
}

function resumeHeartbeat(trigger: ReconnectTrigger): void {
  const resume = () => connectionManager.resumeHeartbeat();
  if (trigger !== 'app_foreground') return resume();
  void mobileResumeCoordinator.schedule('control_plane', 'connection-heartbeat-resume', resume);
}

async function holds(run: Run, trigger: ReconnectTrigger): Promise<boolean> {
  const { supervision } = run;
  if (!(await run.finish(trigger === 'app_foreground' ? runResumeRepairLadder(run) : verifyTunnel(run)))) return false;
  if (!connectionManager.isConnectionDesired()) await run.wait(reportFoundTunnel(run));
  // An attempt that was cut short or given up may have left a tunnel that works by now.
  if (supervision.unproven) await run.finish(adoptReconnectedTunnel(run));
  supervision.setConnected(trigger);
  if (run.isActive) resumeHeartbeat(trigger);
  return true;
}

/** Checks the tunnel, and reconnects when it does not hold. Never rejects. */
export async function handleTrigger(
  supervision: Supervision,
  trigger: ReconnectTrigger,
  allowedStates: readonly ReconnectState[] = ['connected'],
): Promise<void> {
  if (supervision.hasEnded || !allowedStates.includes(supervision.state)) return;
  if (isTunnelTaken()) return supervision.episode.wake();
  supervision.episode.beginCheck(trigger);
  const run = new Run(supervision);
  try {
    await run.outwaitEngine();
    if (await holds(run, trigger)) return;
  } catch (error) {
    if (run.isActive)
      logApp('error', '[ReconnectManager] tunnel check failed', { trigger, error: errorMessage(error) });
  }
  if (!run.isActive) return;
  supervision.episode.tally.countFrom(0);
  scheduleReconnect(supervision, trigger);
}

/** Failures on the old network say nothing about the new one, and neither does a check that began there. */
export function checkAfterNetworkSwitch(supervision: Supervision): void {
  if (!NETWORK_SWITCH_STATES.includes(supervision.state)) return;
  supervision.episode.tally.forgiveNetwork();
  // A return to the foreground repairs the tunnel before it gives it up, on the new network too.
  const isReturning = supervision.episode.isCheckingFor('app_foreground');
  void handleTrigger(supervision, isReturning ? 'app_foreground' : 'network_change', NETWORK_SWITCH_STATES);
}

/** Gives the present node up: when the check fails, the first attempt already goes to another. */
export function escalateToNodeSwitch(supervision: Supervision, reason: string): void {
  markNodeDown(supervision, supervision.episode.tally.counts.consecutiveFailures, `node_down_${reason}`);
  supervision.forceNodeSwitch();
  checkAfterNetworkSwitch(supervision);
}
