/** Public DNS-over-HTTPS resolvers that a node's discovery policy may name. */
export const DOH_RESOLVER_HOSTS = ['cloudflare-dns.com', 'one.one.one.one', 'dns.google'] as const;
