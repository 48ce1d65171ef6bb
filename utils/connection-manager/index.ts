export { ConnectionManager, connectionManager } from './connection-manager';
export { getDeviceId } from './device';
export type { QuotaInfo } from './heartbeat/types';
export { isQuotaExhaustedBusinessError, quotaExhaustedUserMessage } from './quota-exhausted';
export { DeviceLimitError, isAccountMissingError, isTicketRefused, type ActiveDevice } from './refusals';
export { ticketExpiryMs, type ConnectTicket } from './ticket/connect-ticket';
export { abortInflightTicketCalls } from './ticket/inflight';
