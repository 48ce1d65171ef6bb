import { systemClock, type Clock } from '@/utils/common/clock';
import { createRuns } from './run';
import { createScheduler } from './schedule/scheduler';

/** Measures whether real content comes through the tunnel: when it is asked to, and at the moments that call for it. */
export function createContentProbe(clock: Clock = systemClock) {
  const runs = createRuns(clock);
  const { runContentPlaneProbe, getLastContentPlaneProbeSnapshot } = runs;
  return { runContentPlaneProbe, getLastContentPlaneProbeSnapshot, ...createScheduler(runs, clock) };
}
