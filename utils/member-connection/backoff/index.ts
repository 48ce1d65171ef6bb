export {
  decideMemberPendingGate,
  decideMemberRateLimitGate,
  noteMemberPendingBackoff,
  overrideMemberPendingBackoff,
  resetMemberPendingBackoff,
  type MemberGateDecision,
} from './gates';
export {
  formatMemberPendingRemainSec,
  isMemberPendingBackoffIntent,
  MEMBER_PENDING_BACKOFF_DEFAULT_MS,
  MEMBER_PENDING_BACKOFF_MAX_MS,
  MEMBER_PENDING_BACKOFF_MIN_MS,
  resolveMemberPendingWait,
  type MemberBackoffKind,
} from './wait';
