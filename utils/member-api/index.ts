export * from './account';
export * from './commerce';
export * from './connection';
export {
  consumeMemberEntitlementChanged,
  markMemberEntitlementChanged,
  onMemberEntitlementChanged,
} from './entitlement';
export * from './messages';
export { isTimeout } from './request';
export { failedResult, isAnswerLost, type MemberApiResult } from './result';
export { parseRetryAfter } from './retry-after';
export * from './sign-in';
export * from './ticket-version';
