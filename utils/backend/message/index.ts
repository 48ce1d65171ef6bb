export { isTicketDenyError, messageForDenyReason, parseDenyPayload, TicketDenyError, type AclSnapshot } from './denial';
export { displayBoText, heartbeatDisconnectDisplayText } from './display';
