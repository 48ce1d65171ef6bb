export {
  judgeMemberLineRecovery,
  MEMBER_LINE_RECOVERY_EVIDENCE_GAP_MS,
  MEMBER_LINE_RECOVERY_QUIET_WINDOWS,
  MEMBER_LINE_RECOVERY_WINDOW_MS,
  type MemberLineRecoveryJudgement,
} from './judge';
export {
  createMemberLineRecoveryWatch,
  MEMBER_LINE_RECOVERY_CHECK_EVERY_MS,
  MEMBER_LINE_SUPPRESSED_MARKER_EVERY_MS,
  type MemberLineRecoveryWatch,
  type MemberLineRecoveryWatchOptions,
} from './watch';
