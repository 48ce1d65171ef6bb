/*
 * Builds the profile for a switch in rounds and logs how each round went. A round raises the
 * counter on the shared attempt, notes its start, builds within a time limit and writes one log
 * line. A failure is thrown on after logging, which leaves it to inRounds whether another round
 * follows.
 */
import { logApp } from '@/utils/logger';
import { MemberConnectError, type BuiltMemberProfile } from '@/utils/member-connection/connect';
import { MemberStepTimeout } from '@/utils/member-connection/open';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { buildInTime, failureCode } from '../rebuild/build';
import type { Run } from '../rebuild/rebuild';
import { inRounds, ROUND_DELAYS_MS } from '../rebuild/rounds';
import type { SwitchAttempt } from './order';

type RoundOutcome = 'ok' | 'cancelled' | 'fail';

/**
 * Reports, toasts and the round log take their code from here, so they agree on the name of a
 * failure.
 */
export const switchFailureCode = (error: unknown): string =>
  failureCode(error, 'MEMBER_SWITCH_TIMEOUT_', 'MEMBER_SWITCH_FAILED');

/** A time for the log that no setting of the phone's clock moves; null where there is none. */
const monoNowMs = (): number | null => (globalThis as { performance?: { now(): number } }).performance?.now() ?? null;

function memberSwitchRoundFields(outcome: RoundOutcome, error: unknown) {
  // The fields stay present as nulls, so lines of good and bad rounds have the same shape.
  if (outcome === 'ok') return { outcome, step: null, code: null, httpStatus: null };
  const refusal = error instanceof MemberConnectError ? error : null;
  // A timeout is tested first; a refusal names its own stage, and anything else is UNKNOWN.
  const step = error instanceof MemberStepTimeout ? 'BUILD_TIMEOUT' : (refusal?.stage ?? 'UNKNOWN');
  return { outcome, step, code: switchFailureCode(error), httpStatus: refusal?.httpStatus ?? null };
}

/** Notes when a round begins; returns what logs its end. */
function beginRound({ held, clock }: DashboardContext, { round, order, attemptId }: SwitchAttempt) {
  const start = { wall: clock.now(), mono: monoNowMs(), appState: held.appStateNow };
  return function logSwitchRound(outcome: RoundOutcome, error?: unknown): void {
    // Should the phone's clock jump ahead 60 s during a round of 2 s, wallMs reads 62,000 while
    // monoMs still reads 2,000.
    const mono = monoNowMs();
    logApp(outcome === 'fail' ? 'warn' : 'info', '[VPN592] switch.round', {
      round,
      rounds: ROUND_DELAYS_MS.length,
      ...memberSwitchRoundFields(outcome, error),
      nodeId: order.nodeId,
      startedAt: new Date(start.wall).toISOString(),
      wallMs: clock.now() - start.wall,
      monoMs: mono === null || start.mono === null ? null : Math.round(mono - start.mono),
      appStateAtStart: start.appState,
      appState: held.appStateNow,
      switchAttempt: attemptId,
    });
  };
}

/** Builds the new profile while the old tunnel keeps running. Null when the run was stopped before a round. */
export function buildInRounds(
  context: DashboardContext,
  attempt: SwitchAttempt,
  run: Run,
): Promise<BuiltMemberProfile | null> {
  const { order, to, attemptId } = attempt;
  return inRounds(run, async () => {
    // Must come before beginRound, which reads the number at once; otherwise the log would show
    // the previous round.
    attempt.round += 1;
    const logSwitchRound = beginRound(context, attempt);
    vedo().resetGoogleEgressFailoverState();
    try {
      const target = { nodeId: order.nodeId, intent: order.intent };
      const built = await buildInTime(target, { noWait: true }, to, { attempt: attemptId });
      logSwitchRound('ok');
      return built;
    } catch (error) {
      // Only a stop by the user counts as cancelled and is logged as info; a run stopped for
      // another reason is logged as a failure.
      logSwitchRound(run.stoppedBy() === 'user_stop' ? 'cancelled' : 'fail', error);
      throw error;
    }
  });
}
