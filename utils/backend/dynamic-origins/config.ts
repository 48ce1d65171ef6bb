export const DYNAMIC_API_DOMAIN_CONFIG = {
  refreshIntervalMinutes: 15,
  failureCooldownSeconds: 60,
  fetchTimeoutMs: 8000,
  /** A refresh that has run so many time-outs long is given up. */
  staleInFlightFactor: 2,
  minAgreeingSources: 1,
  maxOrigins: 10,
} as const;
