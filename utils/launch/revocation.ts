import { isWithin } from '@/utils/common/clock';
import { sleepUnlessAborted } from '@/utils/common/deadline';
import { getMemberTicketConfig, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { withTimerWindow } from '@/utils/tunnel/timer-window';

/** However many notices come, as any app on the phone can make them. */
const SHORTEST_DISTANCE_MS = 60_000;
/** Between the questions about one notice. Within half an hour the renewal of a running tunnel's ticket asks as well. */
const PAUSES_S = [15, 30, 60, 120, 240, 240, 240, 240, 240, 240];
const LONGEST_ROW_MS = SHORTEST_DISTANCE_MS + 1_000 * PAUSES_S.reduce((sum, pause) => sum + pause, 60);

/** Whether the service has said how the session stands, or there is none any more. */
function isSettled({ httpStatus, code, errorCode }: MemberApiResult): boolean {
  if (errorCode === 'NO_MEMBER_TOKEN') return true;
  return code !== null && ![httpStatus, code].includes(401) && httpStatus !== 429 && httpStatus < 500;
}

let lastAskedAt = -Infinity;
let row = new AbortController();

async function askUntilSettled(overtaken: AbortSignal): Promise<void> {
  if (isWithin(SHORTEST_DISTANCE_MS, lastAskedAt)) {
    await sleepUnlessAborted(lastAskedAt + SHORTEST_DISTANCE_MS - Date.now(), overtaken);
  }
  for (const pauseS of [...PAUSES_S, 0]) {
    if (overtaken.aborted) return;
    lastAskedAt = Date.now();
    if (isSettled(await callWithMemberAuth(getMemberTicketConfig))) return;
    await sleepUnlessAborted(pauseS * 1_000, overtaken);
  }
}

/**
 * Has the service asked whether this device is still signed in, also in the background; the call signs out one that was
 * revoked. Each notice begins a new row of questions in place of the last, which may stand still with the phone's timers.
 */
export function verifySession(): void {
  row.abort();
  row = new AbortController();
  const { signal } = row;
  void withTimerWindow('session_revoked', LONGEST_ROW_MS, () => askUntilSettled(signal));
}
