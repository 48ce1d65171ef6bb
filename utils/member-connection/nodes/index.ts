export { getMemberNodeCatalogue } from './catalogue';
export { pickLowestRttMemberNodeId } from './nearest';
export {
  assumeNativeCommitted,
  MEMBER_BUILD_TIMEOUT_MS,
  MEMBER_STEP_TIMEOUT_MS,
  MemberStepTimeout,
  withStepTimeout,
  type MemberStep,
} from './step-timeout';
