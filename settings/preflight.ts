import { PROBE_SITE_HOSTS } from './content-probe';

/** What is measured before a tunnel comes up, and again through it. */
export const VIDEO_SITE_DOMAIN = 'youtube.com';
export const VIDEO_SITE_URL = `https://${PROBE_SITE_HOSTS.video.host}`;
export const SEARCH_SITE_HOST = PROBE_SITE_HOSTS.search.host;
export const SEARCH_SITE_URL = `https://${SEARCH_SITE_HOST}`;

/** One of the search engine's own addresses. */
export const TCP_PROBE_TARGET_IP = '142.250.198.78';
export const TCP_PROBE_TARGET_PORT = 443;

/** Round trips are measured to an address, so that no name resolution is part of them. */
export const RTT_PROBE_TARGET = { host: '1.1.1.1', port: 443 } as const;

/** No filter forges this name's addresses, which lie in `KNOWN_CLOUDFLARE_CIDRS`. */
export const DNS_CONTROL_DOMAIN = 'cloudflare.com';
export const CAPTIVE_CHECK_HOST = 'cp.cloudflare.com';
/** Asked in turn whether names resolve in the tunnel; two operators, so that one's outage is no verdict. */
export const DNS_HEALTH_HOSTS: readonly string[] = [CAPTIVE_CHECK_HOST, 'connectivitycheck.gstatic.com'];
