export {
  isTicketDenyError,
  messageForDenyReason,
  parseDenyPayload,
  TicketDenyError,
  type AclSnapshot,
  type Denial,
} from './denial';
export { displayBoText, heartbeatDisconnectDisplayText } from './display';
