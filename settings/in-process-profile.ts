/** What the app's own profile builders write where a node's configuration says nothing. No connect uses them. */

export const DEFAULT_URLTEST_URL = 'https://www.gstatic.com/generate_204';

/** A DNS-over-HTTPS resolver that can be reached without the tunnel. */
export const IN_REGION_DOH_RESOLVER = '223.5.5.5';

/** Resolvers asked through the tunnel, best first. A node's configuration switches one off by its name. */
export const DOH_ROTATION = [
  { provider: 'cloudflare', server: '1.1.1.1' },
  { provider: 'google', server: '8.8.8.8' },
  { provider: 'quad9', server: '9.9.9.9' },
] as const;

/** Names that mainland carriers' resolvers forge; on such a carrier they are never resolved in the region. */
export const CARRIER_DNS_OVERRIDE_DOMAINS: readonly string[] = [
  'google.com',
  'googleapis.com',
  'gstatic.com',
  'googlevideo.com',
  'youtube.com',
  'ytimg.com',
  'ggpht.com',
];

/** Destinations that take the egress of their own, where a profile has one. */
export const GOOGLE_EGRESS_DOMAINS: readonly string[] = [...CARRIER_DNS_OVERRIDE_DOMAINS, 'gvt1.com', 'gvt2.com'];

/** The engine's bundled rule sets of what lies inside the region. */
export const IN_REGION_RULE_SETS = { sites: 'geosite-cn', addresses: 'geoip-cn' } as const;

/** TLS server names of egress legs that name none. */
export const GE_REALITY_DEFAULT_SERVER_NAME = 'dl.google.com';
export const GE_DEFAULT_ENDPOINT_HOST = 'egress.veltrane.test';

/** The shared domain of the CDN's worker platform, which filtered networks block as a whole. */
export const WORKER_PLATFORM_SUFFIX = '.workers.dev';

/** The names of the drop list that apply on a cellular network when a node has no list of its own. */
export const DEFAULT_CELLULAR_DROP_LIST: readonly string[] = [
  'sk6-direct',
  'sk6-ws-cdn',
  'trojan',
  'reality-3',
  'anytls-p3',
];
