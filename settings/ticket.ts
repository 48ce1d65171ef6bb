/** How every connect-ticket token of the service begins. */
export const CONNECT_TICKET_PREFIX = 'vt_';
/** How every connection reference begins; 32 letters, digits, "_" or "-" follow. */
export const CONNECTION_REF_PREFIX = 'vc_';
