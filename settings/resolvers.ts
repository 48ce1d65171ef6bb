/** Public resolvers that answer DNS questions over HTTPS, in JSON. */
export const GOOGLE_DOH_ENDPOINT = 'https://dns.google/resolve';
/** By its address, so that asking it takes no name resolution. */
export const CLOUDFLARE_DOH_ENDPOINT = 'https://1.1.1.1/dns-query';
export const CLOUDFLARE_DOH_HOST = 'cloudflare-dns.com';

/** The full diagnostic compares their answers. */
export const DEFAULT_DOH_ENDPOINTS: readonly string[] = [
  `https://${CLOUDFLARE_DOH_HOST}/dns-query`,
  GOOGLE_DOH_ENDPOINT,
  'https://one.one.one.one/dns-query',
];

/** Asked together, to learn whether encrypted DNS works at all. */
export const F4_CONTROL_DOH_ENDPOINTS = [
  CLOUDFLARE_DOH_ENDPOINT,
  'https://dns.quad9.net/dns-query',
  'https://dns.adguard-dns.com/dns-query',
] as const;
/** Asked when none of those answers. */
export const C13_SECONDARY_DOH_ALT_PORT_ENDPOINTS = [
  'https://dns.nextdns.io:443/dns-query',
  'https://1.0.0.1/dns-query',
] as const;
