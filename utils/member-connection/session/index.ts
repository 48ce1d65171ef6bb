export { readLastTicket } from './last-ticket';
export {
  MEMBER_DISCONNECT_TIMEOUT_MS,
  memberConnectGen,
  memberTicketRetryStillWanted,
  noteMemberConnectStart,
  noteMemberTerminalClose,
  noteMemberTicketIssued,
  notifyMemberDisconnect,
  VPN635_MARKER,
  type TerminalClose,
} from './session';
