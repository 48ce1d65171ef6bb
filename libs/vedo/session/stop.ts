/*
 * Ends the tunnel in three ways that share one order: probes are cancelled, `begin` is called
 * before the native stop, and what it returned runs once that stop has worked. `close` throws a
 * `VpnStopError` when the tunnel is not down, `closeWithOutcome` hands back an outcome even for a
 * failure, and `forceKill` answers with a boolean. The first two read the native answer into a
 * `VpnStopOutcome` and reset the network stack after a successful stop, which `close` can be told
 * to skip when there was nothing to stop.
 */
import { boxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, asText, errorMessage } from '@/utils/common/check';
import { LATE, within } from '@/utils/common/deadline';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { cancelVpnProbes } from '@/utils/probes/scope';
import type { VpnStopOutcome } from '@/utils/tunnel/engine';
import { resetNetworkStack } from './network-stack';

const DEADLINE_MS = 9_500;
const DOWN_ALREADY: readonly string[] = ['already_down', 'no_profile'];
const STAGES = ['clean', 'already_down', 'no_profile', 'fail_closed', 'stop_timeout', 'timeout', 'no-helper'] as const;

export class VpnStopError extends Error {
  override readonly name = 'VpnStopError';

  constructor(readonly outcome: VpnStopOutcome) {
    super(`VPN stop not clean: ${outcome.stage} ${outcome.message}`.trim());
  }
}

function readOutcome(answer: unknown, elapsedMs: number): VpnStopOutcome {
  // A bare string, whatever it says, is read as a clean stop and becomes the message.
  if (typeof answer === 'string') return { stage: 'clean', elapsedMs, message: answer };
  const told = asRecord(answer) ?? {};
  const stage = STAGES.find((known) => known === told.stage);
  if (!stage) {
    // A stage outside the list must not pass for a stop that worked, so it is told as
    // 'fail_closed' and `isDown` turns it down.
    const message = 'unrecognized native stop outcome';
    return { stage: 'fail_closed', elapsedMs, message, onDemandDisabled: false, finalStatus: 'unknown' };
  }
  const { onDemandDisabled } = told;
  const finalStatus = asText(told.finalStatus);
  // Optional fields are left out when the answer lacks them. That matters for `onDemandDisabled`:
  // `isDown` objects to `false` alone, so a missing one does not spoil a clean stop.
  return {
    stage,
    elapsedMs: asFiniteNumber(told.elapsedMs) ?? elapsedMs,
    message: asText(told.message) ?? '',
    ...(typeof onDemandDisabled === 'boolean' && { onDemandDisabled }),
    ...(finalStatus !== null && { finalStatus }),
  };
}

async function stopNative(): Promise<VpnStopOutcome> {
  const startedAt = Date.now();
  const box = boxModule();
  if (!box?.boxClose) return { stage: 'no-helper', elapsedMs: 0, message: 'native boxClose unavailable' };
  const answer = await within(box.boxClose(), DEADLINE_MS, LATE);
  const elapsedMs = Date.now() - startedAt;
  if (answer !== LATE) return readOutcome(answer, elapsedMs);
  return { stage: 'timeout', elapsedMs, message: `native stop exceeded ${DEADLINE_MS}ms` };
}

/** A tunnel that on-demand brings back at once is not down. */
const isDown = ({ stage, onDemandDisabled }: VpnStopOutcome) =>
  (stage === 'clean' || DOWN_ALREADY.includes(stage)) && onDemandDisabled !== false;

/** The ways to end the tunnel. What `begin` returns drops what the session knows of it, and runs only once it is down. */
export function createStop(begin: () => () => void) {
  return {
    async close(callerTag = 'unknown', { skipNetworkResetWhenNoop = false } = {}): Promise<string> {
      cancelVpnProbes();
      fireMarker('vpn72-close-caller-attribution', { callerTag, platform: 'android' });
      // Called ahead of the native stop, so that it can note what this close is about before a
      // newer open begins.
      const forget = begin();
      const outcome = await stopNative();
      if (!isDown(outcome)) throw new VpnStopError(outcome);
      forget();
      // With the flag set, 'already_down' and 'no_profile' skip the reset, but 'clean' still gets
      // it because a tunnel really ended.
      if (!skipNetworkResetWhenNoop || !DOWN_ALREADY.includes(outcome.stage)) await resetNetworkStack();
      return outcome.message || outcome.stage;
    },

    /** Never rejects: a terminal stop wants to know how far it came. */
    async closeWithOutcome(): Promise<VpnStopOutcome> {
      cancelVpnProbes();
      const forget = begin();
      const startedAt = Date.now();
      try {
        const outcome = await stopNative();
        if (isDown(outcome)) {
          forget();
          // Callers wait little longer than the deadline, and the tunnel is down whatever becomes of the reset.
          await within(resetNetworkStack(), DEADLINE_MS - (Date.now() - startedAt), false);
        }
        return outcome;
      } catch (error) {
        // A native stop that rejects is told as 'timeout' too, so this stage alone does not prove
        // that the deadline passed; `elapsedMs` and the message tell the two apart.
        return { stage: 'timeout', elapsedMs: Date.now() - startedAt, message: errorMessage(error) };
      }
    },

    async forceKill(): Promise<boolean> {
      cancelVpnProbes();
      const forget = begin();
      try {
        const box = boxModule();
        if (!box?.boxForceKill) return false;
        await box.boxForceKill();
        // Not reached when the native method is absent or rejects, since the tunnel may then still
        // be up.
        forget();
        return true;
      } catch (error) {
        logApp('error', '[VEdo] forceKill failed', { error: errorMessage(error) });
        return false;
      }
    },
  };
}
