/** The domain that the marker on name resolution speaks of. Nothing is sent to it. */
export const WHATSAPP_NETWORK_DOMAIN = 'whatsapp.net';
