/** The service's own endpoints, whose ports the full diagnostic tries. A phone build sets its own. */
export const DIRECT_ENDPOINT_ADDRESS = '192.0.2.37';
export const TLS_ENDPOINT_HOST = 'tls.veltrane.test';
export const SECOND_ENDPOINT_HOST = 'edge.veltrane.test';
export const CDN_HOST = 'cdn.veltrane.test';

/** Names on which the public resolvers must agree. */
export const DEFAULT_DNS_HOSTNAMES: readonly string[] = [TLS_ENDPOINT_HOST, SECOND_ENDPOINT_HOST];

/** Sites that are known to be blocked: how they fail tells how the network filters. */
export const GFW_WELL_KNOWN_TARGETS = [
  { label: 'google.com:443 (censored)', url: 'https://google.com/' },
  { label: 'twitter.com:443 (censored)', url: 'https://twitter.com/' },
] as const;
