/** Public services that tell a caller the address from which it reaches them. */
export const TRACE_PAGE_URL = 'https://www.cloudflare.com/cdn-cgi/trace';
/** The same page by its address, so that asking it takes no name resolution. */
export const RAW_TRACE_PAGE_URL = 'https://1.1.1.1/cdn-cgi/trace';
export const PLAIN_IP_URLS = ['https://checkip.amazonaws.com', 'https://icanhazip.com'] as const;
export const JSON_IP_URL = 'https://api64.ipify.org?format=json';
/** Asked without a tunnel, after the backend's own. */
export const DIRECT_JSON_IP_URLS = ['https://api.ipify.org?format=json', 'https://ipinfo.io/json'] as const;
