import type { ContentPlaneProbeArgs, ContentPlaneProbeSnapshot } from '@/utils/probes/records';

/** What the runs and their scheduler leave for each other, and for reports. */
export const probeState: {
  snapshot: ContentPlaneProbeSnapshot;
  /** The last request that the scheduler accepted; it goes with its tunnel. */
  lastArgs: ContentPlaneProbeArgs | null;
  /** The app has left the screen since the last run began. */
  leftForeground: boolean;
} = { snapshot: { summary: null, recordedAt: 0 }, lastArgs: null, leftForeground: false };

export function getLastContentPlaneProbeSnapshot(): ContentPlaneProbeSnapshot {
  return { ...probeState.snapshot };
}

export function getLastProbeArgs(): ContentPlaneProbeArgs | null {
  return probeState.lastArgs && { ...probeState.lastArgs };
}
