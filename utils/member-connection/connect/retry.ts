import { CONCURRENT_CONNECTION_LIMIT, type MemberApiResult } from '@/utils/member-api';
import { dataOf } from './call';
import { MemberConnectError } from './error';
import { REFUSALS } from './refusals';

export const MEMBER_TICKET_TRANSIENT_409: readonly string[] = Object.keys(REFUSALS).filter(
  (code) => REFUSALS[code]?.passes === 'soon',
);
export const MEMBER_TICKET_TRANSIENT_409_DELAYS_MS: readonly number[] = [2_000, 4_000, 8_000];
/** The connection that was just closed may still count; one more try shows whether it did. */
export const MEMBER_TICKET_CONCURRENT_RETRY_MS = 3_000;

const isTransient = (errorCode: string | null) => errorCode !== null && MEMBER_TICKET_TRANSIENT_409.includes(errorCode);

/** Whether a connect that failed with this code has already made all the tries that make sense. */
export function isMemberTicketRetryExhaustedCode(errorCode: string): boolean {
  return errorCode === CONCURRENT_CONNECTION_LIMIT || isTransient(errorCode);
}

const PASSING_STATUSES = [408, 429];

/** Whether the service has only asked to be called again later. It may do so with HTTP 200 too. */
export const asksForPatience = ({ httpStatus, errorCode, boAction }: MemberConnectError): boolean =>
  PASSING_STATUSES.includes(httpStatus) || REFUSALS[errorCode]?.passes !== undefined || boAction === 'retry_later';

/** Whether the service has turned the member away, and not only failed or asked for patience. */
export function isServiceRefusal(error: unknown): boolean {
  if (!(error instanceof MemberConnectError) || !error.isServiceWord) return false;
  return error.httpStatus >= 400 && error.httpStatus < 500 && !asksForPatience(error);
}

/** The wait before the next try; null when there is none. */
export function memberTicketRetryDelayMs(
  errorCode: string | null,
  transientTries: number,
  concurrentRetried: boolean,
): number | null {
  if (errorCode === CONCURRENT_CONNECTION_LIMIT) return concurrentRetried ? null : MEMBER_TICKET_CONCURRENT_RETRY_MS;
  return isTransient(errorCode) ? (MEMBER_TICKET_TRANSIENT_409_DELAYS_MS[transientTries] ?? null) : null;
}

interface TicketRetryHooks {
  sleep(ms: number): Promise<void>;
  /** Asked after every wait. */
  stillWanted(): boolean;
  onRetry?(errorCode: string | null, waitMs: number, tryNumber: number): void;
}

export interface TicketTries {
  res: MemberApiResult;
  transientTries: number;
  concurrentRetried: boolean;
  /** The connect was given up between two tries. */
  stopped: boolean;
}

/** Asks for the ticket again for as long as its refusals are known to pass. */
export async function retryMemberTicket(
  first: MemberApiResult,
  issue: () => Promise<MemberApiResult>,
  { sleep, stillWanted, onRetry }: TicketRetryHooks,
): Promise<TicketTries> {
  const tries: TicketTries = { res: first, transientTries: 0, concurrentRetried: false, stopped: false };
  while (!dataOf(tries.res)) {
    const { errorCode } = tries.res;
    const waitMs = memberTicketRetryDelayMs(errorCode, tries.transientTries, tries.concurrentRetried);
    if (waitMs === null) break;
    if (isTransient(errorCode)) tries.transientTries += 1;
    else tries.concurrentRetried = true;
    onRetry?.(errorCode, waitMs, isTransient(errorCode) ? tries.transientTries : 1);
    await sleep(waitMs);
    tries.stopped = !stillWanted();
    if (tries.stopped) break;
    tries.res = await issue();
  }
  return tries;
}
