export { probeAxisAVideoplaybackPool } from './delivery';
export { PROGRESS_BYTES } from './playback-markers';
export { PLAYER_CLIENT, probeInnerTubePlayer, type InnerTubePlayerResult } from './player';
export { deriveInnerTubeNotAttemptedReason, derivePlayerStatusClass } from './player-reasons';
export { probeVideoSegmentReachability, type SegmentReachResult } from './segment';
export { probeAxisBTunnelThroughput, THROUGHPUT_URL, type TunnelThroughputResult } from './throughput';
export type { VideoplaybackProbeResult } from './types';
