/**
 * Names that the app, the node configurations and the native profile builder agree on.
 * Change one only together with the native part.
 */

/** Protocol types of a node's legs. */
export const REALITY_PROTOCOL_TYPE = 'vless-reality';
export const TROJAN_OUTBOUND_TYPE = 'trojan';
export const HYSTERIA2_OUTBOUND_TYPE = 'hysteria2';
export const ANYTLS_OUTBOUND_TYPE = 'anytls';
export const SK6_OUTBOUND_TYPE = 'sk6';
export const SK6_WS_PROTOCOL = 'sk6-ws';

/** Groups of the fallback order; the last two stand for legs known by tag and for egress workers. */
export const TAG_MATCH_GROUP_KEY = 'shadowtls';
export const GE_WORKER_GROUP_KEY = 'vless-fb';
export const FALLBACK_GROUP_KEYS: readonly string[] = [
  SK6_OUTBOUND_TYPE,
  SK6_WS_PROTOCOL,
  REALITY_PROTOCOL_TYPE,
  ANYTLS_OUTBOUND_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  TROJAN_OUTBOUND_TYPE,
  TAG_MATCH_GROUP_KEY,
  GE_WORKER_GROUP_KEY,
];
export const DEFAULT_FALLBACK_PRIORITY: readonly string[] = [
  REALITY_PROTOCOL_TYPE,
  HYSTERIA2_OUTBOUND_TYPE,
  ANYTLS_OUTBOUND_TYPE,
  SK6_WS_PROTOCOL,
  SK6_OUTBOUND_TYPE,
];

/** Tags that the native builder gives the outbounds of a profile. */
export const SK6_DIRECT_TAG = 'sk6-direct';
export const SK6_WS_CDN_TAG = 'sk6-ws-cdn';
export const SK6_ANYTLS_TAG = 'sk6-anytls';
export const SK6_SHADOWTLS_TAG = 'sk6-shadowtls';
export const ANYTLS_TRANSPORT_TAG = 'anytls-out';
export const VLESS_GE_TAG_PREFIX = 'vless-fb-w';
export const VLESS_NODE_TAG_PREFIX = 'vless-fb-n';
export const VLESS_BACKUP_TAG_PREFIX = 'vless-fb-b-';
export const VLESS_POOL_TAG_PREFIX = 'vless-fb-p';

/** URL-test groups of a profile: the way out, and the one for destinations that want their own egress. */
export const MAIN_URLTEST_GROUP = 'proxy';
export const GOOGLE_EGRESS_URLTEST_GROUP = 'google-egress';

/** Alternative last legs of name resolution, in the order in which they are tried. */
export const DNS_FINAL_LEG_TAGS = [
  'dns_proxy_alt_1',
  'dns_proxy_alt_2',
  'dns_proxy_alt_3',
  'dns_proxy_alt_4',
  'dns_proxy_alt_5',
] as const;

/** Protocols that can be tested on their own. */
export const DIAGNOSTIC_PROTOCOL_IDS = {
  sk6Direct: 'sk6-direct',
  vlessReality: 'vless-reality',
  trojan: 'trojan',
  hysteria2: 'hysteria2',
  vlessFb: 'vless-fb',
} as const;

/** Whether a node's URL-test plan decides the fallback order. */
export const TAVMO_URLTEST_PLAN_CONSUMER = true;
/** Whether every profile request is checked against its schema, with a console warning on a mismatch. */
export const TAVMO_NATIVE_ENVELOPE_VALIDATE = false;

/** Anycast ranges of a CDN that mainland carriers reset. */
export const DEFAULT_CN_ANYCAST_BLOCKLIST: readonly string[] = ['104.16.0.0/13', '104.24.0.0/14', '172.64.0.0/13'];
/** Video delivery hosts that are kept off QUIC when a node names none. */
export const DEFAULT_REJECT_QUIC_DOMAINS: readonly string[] = [
  'googlevideo.com',
  'gvt1.com',
  'gvt2.com',
  'youtube.com',
];
/** Hosts that answer everywhere and therefore say nothing about an egress. */
export const REFUSED_EGRESS_PROBE_HOSTS: readonly string[] = [
  'cp.cloudflare.com',
  '1.1.1.1',
  '1.0.0.1',
  'one.one.one.one',
  'cloudflare.com',
  'www.cloudflare.com',
];
