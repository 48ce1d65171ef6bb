export {
  createMemberAutoRecover,
  MEMBER_AUTO_RECOVER_ROUND_CAP,
  MEMBER_AUTO_RECOVER_ROUND_WINDOW_MS,
  notifyMemberAutoRecoverLogout,
  type MemberAutoRecover,
} from './auto-recover';
export type { MemberAutoRecoverOptions } from './options';
export { isMemberAutoRecoverNetUsable, MEMBER_AUTO_RECOVER_DEBOUNCE_MS, MEMBER_AUTO_RECOVER_TTL_MS } from './watch';
