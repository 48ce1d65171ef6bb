export { probeAxisAVideoplaybackPool } from './delivery';
export { PLAYER_CLIENT, probeInnerTubePlayer, type InnerTubePlayerResult } from './player';
export { deriveInnerTubeNotAttemptedReason, derivePlayerStatusClass } from './player-reasons';
export { probeVideoSegmentReachability, type SegmentReachResult } from './segment';
export { probeAxisBTunnelThroughput, type TunnelThroughputResult } from './throughput';
export type { VideoplaybackProbeResult } from './types';
