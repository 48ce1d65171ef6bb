export {
  buildMemberProfile,
  setMemberTicketIssuedObserver,
  type BuiltMemberProfile,
  type MemberBuildOptions,
} from './build';
export { callAsMember, dataOf, refusalOf } from './call';
export type { MemberConnectTarget } from './choose-node';
export { MemberConnectError, type MemberConnectIntent, type MemberConnectStage } from './error';
export { MEMBER_RATE_LIMIT_WINDOW_CODE } from './gate';
export { pickMemberNode, readMemberNodes, type MemberNode, type MemberNodeCatalogue } from './nodes';
export { MEMBER_MATERIALIZATION_PENDING_CODE, resolveMemberPendingUiState, type MemberPendingUiState } from './pending';
export { isMemberTicketRetryExhaustedCode } from './retry';
