export { probeGoogleReachHttpOnce, type ReachGateOutcome } from './gate';
export { createGoogleReachProbe } from './probe';
export type { GoogleReachServices } from './services';
