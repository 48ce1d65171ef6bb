export { callAsMember, dataOf, refusalOf } from './call';
export {
  MemberConnectError,
  withMemberBoRetryHint,
  type MemberConnectIntent,
  type MemberConnectStage,
} from './error';
export { pickMemberNode, readMemberNodes, type MemberNode, type MemberNodeCatalogue } from './nodes';
