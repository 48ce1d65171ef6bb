/*
 * Translates the outcome of a ticket refresh into the results that the detector knows, adding a
 * node, a time to hold off until or a wait in seconds where one applies. It keeps no state: the
 * current time comes in as an argument, and the first rule that matches decides.
 */
import { CONCURRENT_CONNECTION_LIMIT } from '@/utils/member-api';
import { MEMBER_RATE_LIMIT_WINDOW_CODE } from '@/utils/member-connection/connect';
import type { MemberRtFetchResult } from '@/utils/member-connection/rt-detector';
import { APP_VERSION_TOO_OLD } from '@/utils/version-check';
import type { MemberTicketRefreshOutcome } from '../ticket/outcome';
import { MEMBER_REFRESH_TIMEOUT_PREFIX } from '../ticket/refresh';

/** Asking again does not help against a limit on devices or a plain refusal. */
const RT_FETCH_BLOCK_MS = 1_800_000;
/**
 * With now at 10,000, a rate limit yields until 70,000.
 */
const RATE_LIMIT_MS = 60_000;

/**
 * Either sign is enough, so code 'HTTP_403' with httpStatus 0 counts too.
 */
export const isForbidden = ({ code, httpStatus }: MemberTicketRefreshOutcome): boolean =>
  httpStatus === 403 || code === 'HTTP_403';

/** What a refresh means to the detector. The order of the rules counts. */
export function toMemberRtOutcome(
  outcome: MemberTicketRefreshOutcome,
  fromNodeId: number | null,
  now: number,
): Pick<MemberRtFetchResult, 'result' | 'nodeId' | 'until' | 'retryAfter'> {
  const { code, nodeId, httpStatus, boAction, retryAfterSeconds: retryAfter } = outcome;
  const is = (...codes: string[]) => codes.includes(code);
  const throttled = (until: number) => ({ result: 'throttled' as const, until });

  // applyFailed wins over whatever the code says; the caller reports that failure separately.
  if (is('ok') || outcome.applyFailed) {
    // Both nodes must be known: 7 to 9 gives 'switched' with nodeId 9, but null to 9 gives only
    // 'new'.
    const hasMoved = nodeId !== null && fromNodeId !== null && nodeId !== fromNodeId;
    return hasMoved ? { result: 'switched', nodeId } : { result: 'new' };
  }
  if (is('same_ticket')) return { result: 'same' };
  if (is('throttled')) return throttled(outcome.throttledUntil ?? now);
  if (is('rate_limited', 'max_attempts', MEMBER_RATE_LIMIT_WINDOW_CODE)) return throttled(now + RATE_LIMIT_MS);
  if (is('in_flight', 'busy', 'pending')) return { result: 'busy' };
  if (is('not_connected', 'no_node', 'cancelled', 'MEMBER_NOT_LOGGED_IN')) return { result: 'cancelled' };
  // Stands above the retry_later rule, so this limit blocks for 30 minutes even when boAction
  // suggests another try.
  if (is(CONCURRENT_CONNECTION_LIMIT)) return throttled(now + RT_FETCH_BLOCK_MS);
  if (boAction === 'retry_later') return { result: 'retry-later', retryAfter };
  if (is('NETWORK_ERROR')) return { result: 'network' };
  if (is('TIMEOUT') || code.startsWith(MEMBER_REFRESH_TIMEOUT_PREFIX)) return { result: 'timeout' };
  if (is('MEMBER_ENTITLEMENT_UNAVAILABLE')) return { result: 'unavailable' };
  if (is('MEMBER_SERVICE_PROFILE_NOT_FOUND')) return { result: 'not-found' };
  if (is('NO_ENTITLEMENT', 'MEMBER_NO_ENTITLEMENT')) return { result: 'no-entitlement' };
  // Must precede the next rule, which would turn a too old app into a mere throttle.
  if (isForbidden(outcome) && is(APP_VERSION_TOO_OLD)) return { result: 'forbidden' };
  if (isForbidden(outcome)) return throttled(now + RT_FETCH_BLOCK_MS);
  // Code 'HTTP_503' with status 0 and status 502 under an unlisted code both give '5xx'.
  return { result: /^HTTP_5\d\d$/.test(code) || httpStatus >= 500 ? '5xx' : 'other' };
}
