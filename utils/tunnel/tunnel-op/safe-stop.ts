/*
 * Stops the tunnel and turns the result into one of two shapes, told apart by "ok". The stop comes
 * first; a time-out or a refusal ends the matter there, and otherwise the engine's status is read
 * and decides. Failures and late answers become plain values on the way, so callers look at the
 * result instead of catching errors. Both steps have a deadline, about 13 s together at worst.
 */
import { boxModule } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { within } from '@/utils/common/deadline';
import { vedo, type VpnStopOutcome } from '@/utils/tunnel/engine';

const STOP_DEADLINE_MS = 10_000;
const STATUS_DEADLINE_MS = 3_000;
/**
 * Compared exactly, case included; "unknown" must stay out, as it stands for a status that could
 * not be read.
 */
const TERMINAL_STATUSES: readonly string[] = ['disconnected', 'invalid', 'notInitialized'];

interface StopRequest {
  reason: string;
  intent: string;
}

interface VerifiedStop extends StopRequest {
  ok: true;
  phase: 'terminal_verified';
  onDemandDisabled: true;
  finalStatus: string;
  nativeOutcome: VpnStopOutcome;
}

interface UnverifiedStop extends StopRequest {
  ok: false;
  phase: 'stop_tunnel' | 'disable_on_demand' | 'verify_terminal';
  stopIssued: boolean;
  onDemandDisabled: boolean;
  finalStatus: string;
  retryable: true;
  code: 'STATUS_UNCONFIRMED' | 'FAIL_CLOSED' | 'STOP_TIMEOUT';
  nativeOutcome: VpnStopOutcome;
}

export type SafeStopResult = VerifiedStop | UnverifiedStop;

async function stopTunnel(): Promise<VpnStopOutcome> {
  const unsettled = (message: string): VpnStopOutcome => ({
    stage: 'timeout',
    elapsedMs: STOP_DEADLINE_MS,
    message,
    onDemandDisabled: false,
    finalStatus: 'unknown',
  });
  try {
    const late = unsettled(`closeWithOutcome exceeded ${STOP_DEADLINE_MS}ms deadline`);
    // The await keeps a rejection inside this try; returning the bare promise would let it past
    // the catch.
    return await within(vedo().closeWithOutcome(), STOP_DEADLINE_MS, late);
  } catch (error) {
    return unsettled(errorMessage(error ?? '') || 'closeWithOutcome failed');
  }
}

/**
 * A late answer, a failure and a value that is no string all give "unknown", which can never
 * verify a stop.
 */
async function readStatus(): Promise<string> {
  try {
    const status: unknown = await within(vedo().getStatus(), STATUS_DEADLINE_MS, 'unknown');
    return typeof status === 'string' ? status : 'unknown';
  } catch {
    return 'unknown';
  }
}

/**
 * Stops the tunnel and answers "ok" only when the engine has been read back as down.
 * Never rejects.
 */
export async function safeStopVpn(reason: string, intent: string): Promise<SafeStopResult> {
  const request = { reason, intent };
  const verified = (finalStatus: string, nativeOutcome: VpnStopOutcome): VerifiedStop => ({
    ok: true,
    phase: 'terminal_verified',
    ...request,
    onDemandDisabled: true,
    finalStatus,
    nativeOutcome,
  });
  const unverified = (
    failure: Pick<UnverifiedStop, 'phase' | 'code' | 'stopIssued' | 'onDemandDisabled' | 'finalStatus'>,
    nativeOutcome: VpnStopOutcome,
  ): UnverifiedStop => ({ ok: false, ...request, ...failure, retryable: true, nativeOutcome });

  // A build without the native part has no tunnel, and its members must be able to sign out.
  if (!boxModule()) {
    return verified('disconnected', { stage: 'already_down', elapsedMs: 0, message: 'no native engine' });
  }

  const outcome = await stopTunnel();
  const { stage, finalStatus = 'unknown' } = outcome;
  const refused = { stopIssued: false, onDemandDisabled: false, finalStatus };
  // Must come before the on-demand check: the outcome made up for a late or failed stop also has
  // onDemandDisabled false, and would be reported as FAIL_CLOSED.
  if (stage === 'timeout') {
    return unverified({ phase: 'stop_tunnel', code: 'STATUS_UNCONFIRMED', ...refused }, outcome);
  }
  // Only an explicit false counts as refused; an outcome that leaves the field out goes on to the
  // status check.
  if (stage === 'fail_closed' || outcome.onDemandDisabled === false) {
    return unverified({ phase: 'disable_on_demand', code: 'FAIL_CLOSED', ...refused }, outcome);
  }

  const status = await readStatus();
  // The status outweighs the stage: "stop_timeout" followed by "disconnected" is verified.
  if (TERMINAL_STATUSES.includes(status)) return verified(status, outcome);
  const timedOut = stage === 'stop_timeout';
  // "clean" with "connected" gives verify_terminal, STATUS_UNCONFIRMED and stopIssued true;
  // "already_down" with the same status differs only in stopIssued false.
  return unverified(
    {
      phase: timedOut ? 'stop_tunnel' : 'verify_terminal',
      code: timedOut ? 'STOP_TIMEOUT' : 'STATUS_UNCONFIRMED',
      stopIssued: timedOut || stage === 'clean',
      onDemandDisabled: true,
      finalStatus: status,
    },
    outcome,
  );
}
