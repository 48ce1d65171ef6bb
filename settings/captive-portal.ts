/** Opened to bring up a network's login page. It must be plain HTTP, which a portal can redirect. */
export const CAPTIVE_PORTAL_LOGIN_URL = 'http://connectivitycheck.gstatic.com/generate_204';
