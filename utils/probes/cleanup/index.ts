export {
  createA3SkipStreak,
  createEarlyDeniedWindow,
  VPN609_A3_MAX_CONSECUTIVE_SKIPS,
  VPN609_EARLY_DENIED_WINDOW_MS,
} from './early-denial';
export { createScopeWorkerGate, decideForegroundReprobe, type ScopeWorkerGate } from './gates';
export { createPublicIpRefetchWatch, VPN609_PUBLICIP_REFETCH_MARKER } from './public-ip-refetch';

/** How log lines about ended and repeated probes begin. */
export const VPN609_MARKER = '[VPN609] probe_cleanup';
