/** The hosts of the messaging services whose reach is measured. */
export const WHATSAPP_HOSTS = {
  signaling: 'g.whatsapp.net',
  service: 'v.whatsapp.net',
  chat: 'chat.cdn.whatsapp.net',
  chatEdge: 'e1.whatsapp.net',
  staticContent: 'static.whatsapp.net',
  media: 'mmg.whatsapp.net',
  cdn: 'cdn.whatsapp.net',
  graphApi: 'graph.facebook.com',
} as const;
/** Only named, by the marker on name resolution. */
export const WHATSAPP_NETWORK_DOMAIN = 'whatsapp.net';
export const FACEBOOK_CDN_DOMAIN = 'fbcdn.net';

export const TELEGRAM_HOSTS = { shortLinks: 't.me', web: 'telegram.org', developers: 'core.telegram.org' } as const;
