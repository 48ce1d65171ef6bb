/** How every connect-ticket token of the service begins. */
export const CONNECT_TICKET_PREFIX = 'vt_';
