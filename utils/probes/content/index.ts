/*
 * Builds a single content probe when the module is first loaded and exports its methods as plain
 * functions.
 */
import { createContentProbe } from './content-probe';

export { onCronetProbeResult } from './report/cronet';
export { startG5FirstConnectThroughputWindow } from './throughput-window';

export const {
  probeContentPlane,
  noteReopenedTunnel,
  runContentPlaneProbe,
  getLastContentPlaneProbeSnapshot,
  getLastProbeArgs,
  getContentPlaneProbeEmitCount,
} = createContentProbe();
