import { errorMessage } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { scheduleReconnect } from './attempt/schedule';
import { runResumeRepairLadder } from './check/resume-ladder';
import { verifyTunnel } from './check/verify';
import { adoptReconnectedTunnel } from './rebuild/adopt';
import { markNodeDown } from './reports';
import { Run } from './run';
import { noFailures, type Supervision } from './supervision';
import type { ReconnectState, ReconnectTrigger } from './types';

const TRIGGER_DEBOUNCE_MS = 3_000;

/** The states in which a change of network counts. */
export const NETWORK_SWITCH_STATES: readonly ReconnectState[] = ['connected', 'reconnecting', 'failed'];

/** Whatever ran before gives way: two runs would pull the tunnel from under each other. */
function beginDetecting(supervision: Supervision, trigger: ReconnectTrigger): void {
  supervision.nextGeneration();
  supervision.setState('detecting', trigger);
}

/** Without a check, counting on from the given attempt. */
export function reconnectNow(supervision: Supervision, trigger: ReconnectTrigger, attemptCount: number): void {
  beginDetecting(supervision, trigger);
  supervision.counts.attemptCount = attemptCount;
  scheduleReconnect(supervision, trigger);
}

function resumeHeartbeat(trigger: ReconnectTrigger): void {
  const resume = () => connectionManager.resumeHeartbeat();
  if (trigger !== 'app_foreground') return resume();
  void mobileResumeCoordinator.schedule('control_plane', 'connection-heartbeat-resume', resume);
}

async function holds(run: Run, trigger: ReconnectTrigger): Promise<boolean> {
  const { supervision } = run;
  run.fence();
  if (!(await run.finish(trigger === 'app_foreground' ? runResumeRepairLadder(run) : verifyTunnel(run)))) return false;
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
  beginDetecting(supervision, trigger);
  const run = new Run(supervision);
  try {
    if (await holds(run, trigger)) return;
  } catch (error) {
    if (run.isActive)
      logApp('error', '[ReconnectManager] tunnel check failed', { trigger, error: errorMessage(error) });
  }
  if (!run.isActive) return;
  supervision.counts.attemptCount = 0;
  scheduleReconnect(supervision, trigger);
}

/** False when a check of this kind has only just begun. */
export function claimCheck({ lastCheckAt }: Supervision, trigger: ReconnectTrigger): boolean {
  if (Date.now() - (lastCheckAt.get(trigger) ?? -Infinity) < TRIGGER_DEBOUNCE_MS) return false;
  lastCheckAt.set(trigger, Date.now());
  return true;
}

/** Failures on the old network say nothing about the new one. */
export function checkAfterNetworkSwitch(supervision: Supervision): void {
  if (!NETWORK_SWITCH_STATES.includes(supervision.state)) return;
  supervision.counts = { ...noFailures(), vpnConsentFailures: supervision.counts.vpnConsentFailures };
  void handleTrigger(supervision, 'network_change', NETWORK_SWITCH_STATES);
}

/** Gives the present node up: when the check fails, the first attempt already goes to another. */
export function escalateToNodeSwitch(supervision: Supervision, reason: string): void {
  markNodeDown(supervision, `node_down_${reason}`);
  supervision.forceFullReconnectExcludeNodeId = supervision.kept.nodeId;
  checkAfterNetworkSwitch(supervision);
}
