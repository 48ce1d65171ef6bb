import { isServiceRefusal, MemberConnectError } from '@/utils/member-connection/connect';

const FIRST_WAIT_MS = 10_000;

/** Whether a connect failed because the service was out of reach, had trouble of its own, or did not get to renew the sign-in. */
export function isUnanswered(error: unknown): boolean {
  // Without a stage no reply is concerned.
  if (!(error instanceof MemberConnectError) || !error.stage) return false;
  const { isServiceWord, httpStatus } = error;
  return !isServiceWord || httpStatus === 401 || httpStatus >= 500;
}

/** The same, or the service has asked for patience: it has not turned the member away. */
export const mayBeAnsweredLater = (error: unknown): boolean =>
  isUnanswered(error) || (error instanceof MemberConnectError && error.stage !== undefined && !isServiceRefusal(error));

/** The wait after so many unanswered tries in a row. An outage meets all phones at once, so they spread their tries. */
export const outageWaitMs = (tries: number, longestMs: number): number =>
  Math.min(FIRST_WAIT_MS * 2 ** (tries - 1), longestMs) * (1 - Math.random() / 5);
