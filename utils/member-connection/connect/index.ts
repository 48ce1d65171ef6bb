export { buildMemberProfile, setMemberTicketIssuedObserver, type BuiltMemberProfile } from './build';
export { callAsMember, dataOf, refusalOf } from './call';
export { MemberConnectError, withMemberBoRetryHint, type MemberConnectIntent } from './error';
export { extractV3TicketExpiresAt, parseTicketExpiresAt } from './expiry';
export { MEMBER_RATE_LIMIT_WAIT_MAX_MS, MEMBER_RATE_LIMIT_WINDOW_CODE } from './gate';
export {
  classifyMemberTicketMarginSource,
  MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT,
  resolveMemberTicketRefreshBeforeMs,
} from './margin';
export { pickMemberNode, readMemberNodes, type MemberNode, type MemberNodeCatalogue } from './nodes';
export { resolveMemberPendingUiState, type MemberPendingUiState } from './pending';
export {
  APP_VERSION_TOO_OLD_TOAST,
  MEMBER_BACKEND_TEMPORARY_CODE,
  MEMBER_MATERIALIZATION_PENDING_CODE,
  REFUSALS,
} from './refusals';
export {
  asksForPatience,
  isMemberTicketRetryExhaustedCode,
  isServiceRefusal,
  MEMBER_TICKET_CONCURRENT_RETRY_MS,
  MEMBER_TICKET_TRANSIENT_409,
  MEMBER_TICKET_TRANSIENT_409_DELAYS_MS,
  memberTicketRetryDelayMs,
  retryMemberTicket,
} from './retry';
export { mapMemberPlatform } from './ticket';
export { adaptMemberV3Ticket } from './v3/adapt';
