export { probeGoogleReachHttpOnce, type ReachGateOutcome } from './gate';
export { probeGoogleReachability } from './probe';
