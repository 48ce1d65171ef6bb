import { sleep } from '@/utils/common/clock';
import { isDeviceSessionRevoked } from '@/utils/credentials/device-session';
import { getMemberTicketConfig, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { withTimerWindow } from '@/utils/tunnel/timer-window';

/** Half an hour in all: by then the renewal of a running tunnel's ticket has asked as well. */
const PAUSES_S = [15, 30, 60, 120, 240, 480, 960];
const LONGEST_ROW_MS = 1_000 * PAUSES_S.reduce((sum, pause) => sum + pause, 60);

/** Nobody is signed in any more. Who signs in next has a row of questions of his own. */
const isOver = (result: MemberApiResult) => result.errorCode === 'NO_MEMBER_TOKEN' || isDeviceSessionRevoked(result);

/** Whether the service has said how the session stands. */
function isSettled({ httpStatus, code }: MemberApiResult): boolean {
  return code !== null && ![httpStatus, code].includes(401) && httpStatus !== 429 && httpStatus < 500;
}

let doubts = 0;
let asking: Promise<void> | null = null;

async function askUntilSettled(): Promise<void> {
  for (const pauseS of [...PAUSES_S, 0]) {
    const known = doubts;
    const result = await callWithMemberAuth(getMemberTicketConfig);
    if (isOver(result)) return;
    await sleep(pauseS * 1_000);
    if (isSettled(result) && doubts === known) return;
  }
}

/**
 * Has the service asked whether this device is still signed in, also in the background; the call signs out one that was
 * revoked. However often this is called, the questions come at growing distances.
 */
export function verifySession(): void {
  doubts += 1;
  asking ??= withTimerWindow('session_revoked', LONGEST_ROW_MS, askUntilSettled).finally(() => {
    asking = null;
  });
}
