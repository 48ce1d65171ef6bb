export { onCronetProbeResult } from './report/cronet';
export { runContentPlaneProbe } from './run';
export { probeContentPlane } from './schedule/requests';
export { getContentPlaneProbeEmitCount } from './schedule/slot';
export { getLastContentPlaneProbeSnapshot, getLastProbeArgs } from './state';
export { startG5FirstConnectThroughputWindow } from './throughput-window';
