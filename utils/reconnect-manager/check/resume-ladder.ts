/*
 * Looks for the mildest repair that brings a resumed tunnel back. A native sample, the ticket's
 * state and, where it matters, a probe of the data plane give the first decision. Each repair is
 * proved by a new probe, and a failed one moves the decision up a level. The loop ends with a
 * working tunnel or with the answer that a reconnect is needed.
 */
import { errorMessage } from '@/utils/common/check';
import { wallTimeout } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { configContainsProfileToken } from '@/utils/tunnel/profile-token';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import {
  decideResumeRepair,
  escalateResumeRepair,
  type ResumeRepairDecision,
  type ResumeRepairInput,
} from '../decisions';
import { isProfileSessionExpired } from '../kept';
import { isNativeServiceRunning } from '../native-service';
import { reloadKeptProfile } from '../rebuild/engine-steps';
import { refreshQuickProfileSessionIfNeeded } from '../rebuild/ticket';
import type { Run } from '../run';
import { fetchExitIp, readEngineStatus, validateDataPlaneProbeResult } from './verify';

const RESUME_PROBE_TIMEOUT_MS = 5_000;
/** The probe's own timers stand still when the app leaves again. */
const RESUME_PROBE_WALL_MS = 20_000;
const URLTEST_SETTLE_MS = 3_000;

async function probeResumeDataPlane(run: Run): Promise<ResumeRepairInput['probe']> {
  try {
    const ip = await run.wait(wallTimeout(fetchExitIp(RESUME_PROBE_TIMEOUT_MS), RESUME_PROBE_WALL_MS, 'resume-probe'));
    return validateDataPlaneProbeResult(run, ip) ? 'healthy' : 'failed';
  } catch {
    // The catch also receives a rejection that comes from the end of the run itself, so the fence
    // stands before the failure is read as inconclusive.
    run.fence();
    return 'inconclusive';
  }
}

async function sampleNative(run: Run): Promise<ResumeRepairInput['native']> {
  const engineStatus = await readEngineStatus(run);
  const isRunning = await run.wait(isNativeServiceRunning());
  const lastBeat = run.supervision.nativeAlive;
  // A definite answer from the service is fresh, hence age 0. With no answer the last beat's age
  // counts: one taken 45 seconds ago gives 45 000, and no beat at all gives null.
  return { engineStatus, isRunning, sampleAgeMs: isRunning === null ? lastBeat && Date.now() - lastBeat.takenAt : 0 };
}

async function decide(run: Run): Promise<ResumeRepairDecision> {
  const native = await sampleNative(run);
  const decideWith = (probe: ResumeRepairInput['probe']) =>
    decideResumeRepair({
      native,
      probe,
      ticketExpired: isProfileSessionExpired(run.supervision.kept),
    });
  // The probe is slow, so it is first assumed to have failed. Any level but L0 then stands without
  // probing; for L0 the probe is made and the same native sample is judged again with its result.
  const atWorst = decideWith('failed');
  return atWorst.level === 'L0' ? decideWith(await probeResumeDataPlane(run)) : atWorst;
}

/** No repair helps a tunnel that runs on an expired ticket. */
async function reloadWithNewTicket(run: Run): Promise<boolean> {
  // A config without a profile token carries no ticket to renew, so this counts as done and the
  // repair goes on.
  if (!configContainsProfileToken(run.supervision.kept.config)) return true;
  try {
    await refreshQuickProfileSessionIfNeeded(run);
    await reloadKeptProfile(run);
    return true;
  } catch (error) {
    run.fence();
    logApp('warn', '[ReconnectManager] resume ticket refresh failed', { error: errorMessage(error) });
    return false;
  }
}

async function repair(run: Run, level: ResumeRepairDecision['level']) {
  if (level === 'L0') {
    const outcome = await run.wait(vedo().requestTunnelRepair('L0'));
    // The outcome is passed on as it is, so that the escalation can tell a timeout from a failure.
    if (outcome !== 'ok') return outcome;
  } else {
    if (!(await run.wait(vedo().resetNetworkStack()))) return 'failed';
    await run.sleep(URLTEST_SETTLE_MS);
  }
  // Only a healthy probe proves the repair; an inconclusive one counts as failed here, unlike in
  // the first decision.
  return (await probeResumeDataPlane(run)) === 'healthy' ? 'ok' : 'failed';
}

/**
 * Repairs the tunnel after a return to the foreground, gently first. False when only a reconnect will do.
 * The user wants it for as long as it is supervised, also when a pause for a login page has ended its connection.
 */
export async function runResumeRepairLadder(run: Run): Promise<boolean> {
  let decision = await decide(run);
  for (;;) {
    const { level, refreshTicketFirst } = decision;
    logApp('info', '[ReconnectManager] resume repair', {
      ...decision,
      epoch: mobileResumeCoordinator.getCurrentEpochId(),
    });
    if (level === 'none') return true;
    if (level === 'L3') return false;
    if (refreshTicketFirst && !(await reloadWithNewTicket(run))) return false;
    const outcome = await repair(run, level);
    if (outcome === 'ok') return true;
    // With L2 disabled, a timed-out L0 leads to L1 and a timed-out L1 straight to L3, where the
    // loop returns false.
    decision = escalateResumeRepair({ current: level, outcome, l2Enabled: false });
  }
}
