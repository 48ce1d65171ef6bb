import { asksForPatience, isServiceRefusal, MemberConnectError, REFUSALS } from '@/utils/member-connection/connect';

const FIRST_WAIT_MS = 10_000;

/** Whether a connect failed because the service was out of reach, had trouble of its own, or did not get to renew the sign-in. */
export function isUnanswered(error: unknown): boolean {
  // Without a stage no reply is concerned.
  if (!(error instanceof MemberConnectError) || !error.stage) return false;
  const { isServiceWord, httpStatus } = error;
  return !isServiceWord || httpStatus === 401 || httpStatus >= 500;
}

/** Whether the service has turned the member away. It may do so with HTTP 200 too, where only the code tells. */
export function isTurnedAway(error: unknown): boolean {
  const isFinal = error instanceof MemberConnectError && REFUSALS[error.errorCode]?.endsRecovery !== undefined;
  return isFinal || (isServiceRefusal(error) && !isUnanswered(error));
}

/** Whether a later try may bring the ticket that this one has not. */
export const mayBeAnsweredLater = (error: unknown): boolean =>
  !isTurnedAway(error) && (isUnanswered(error) || (error instanceof MemberConnectError && asksForPatience(error)));

/** The wait after so many unanswered tries in a row. An outage meets all phones at once, so they spread their tries. */
export const outageWaitMs = (tries: number, longestMs: number): number =>
  Math.min(FIRST_WAIT_MS * 2 ** (tries - 1), longestMs) * (1 - Math.random() / 5);
