import { isMemberTicketRetryExhaustedCode, MemberConnectError } from '@/utils/member-connection/connect';
import { MemberStepTimeout } from '@/utils/member-connection/open';
import { isConsentFailure } from '@/utils/tunnel/native-error';
import type { Run } from './rebuild';

export const ROUND_DELAYS_MS: readonly number[] = [0, 1_000, 2_000, 4_000];

const isFinal = (error: unknown): boolean =>
  error instanceof MemberStepTimeout ||
  isConsentFailure(error) ||
  (error instanceof MemberConnectError && isMemberTicketRetryExhaustedCode(error.errorCode));

/** Tries up to four times, or until a failure is enough. Null when the run has ended meanwhile; rejects with the last round's error. */
export async function inRounds<T>(
  run: Run,
  round: () => Promise<T>,
  isEnough: (error: unknown) => boolean = () => false,
): Promise<T | null> {
  let failure: unknown;
  for (const delayMs of ROUND_DELAYS_MS) {
    if (delayMs > 0) await run.wait(delayMs);
    if (run.stoppedBy()) return null;
    try {
      return await round();
    } catch (error) {
      failure = error;
      if (isFinal(error) || isEnough(error)) break;
    }
  }
  if (await run.endIfGone()) return null;
  throw failure;
}
