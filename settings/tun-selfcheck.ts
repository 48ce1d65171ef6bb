/** Addresses that answer everywhere; names are of no use, since name resolution may be what is broken. */
export const TUN_SELFCHECK_TARGETS = [
  { host: '1.1.1.1', port: 443 },
  { host: '142.250.198.78', port: 443 },
] as const;
