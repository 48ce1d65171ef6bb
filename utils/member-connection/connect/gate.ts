import { sleep, type Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { decideMemberRateLimitGate, MEMBER_PENDING_BACKOFF_MAX_MS } from '@/utils/member-connection/backoff';
import { MemberConnectError, type MemberConnectIntent } from './error';

export const MEMBER_RATE_LIMIT_WINDOW_CODE = 'MEMBER_RATE_LIMIT_WINDOW';
/** Longest pause that a connect sits out. */
export const MEMBER_RATE_LIMIT_WAIT_MAX_MS = MEMBER_PENDING_BACKOFF_MAX_MS;

/** Sits out the pause that the service asked for, or fails when that may not or should not be waited for. */
export async function sitOutRateLimit(intent: MemberConnectIntent, noWait: boolean, clock: Clock): Promise<void> {
  const gate = decideMemberRateLimitGate(clock.now(), { count: false });
  if (!gate.blocked) return;
  const { remainMs, waitMs, waitSource, blockedAttempts } = gate;
  const isRejected = noWait || remainMs > MEMBER_RATE_LIMIT_WAIT_MAX_MS;
  logApp('info', 'member_rate_limit_window_blocked', {
    intent,
    remain_ms: remainMs,
    wait_ms: waitMs,
    wait_source: waitSource,
    blocked_attempts: blockedAttempts,
    action: isRejected ? 'rejected' : 'waited',
    no_wait: noWait,
  });
  if (isRejected) throw new MemberConnectError(MEMBER_RATE_LIMIT_WINDOW_CODE, 0, 'LOCAL_GATE', intent);
  await sleep(remainMs, clock);
}
