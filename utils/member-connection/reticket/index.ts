export {
  clearMemberReticketHandler,
  MEMBER_RETICKET_PENDING_TTL_MS,
  noteMemberReticketOk,
  requestMemberReticket,
  resetMemberReticketForSessionEnd,
  setMemberReticketHandler,
  takeMemberReticket,
} from './mailbox';
