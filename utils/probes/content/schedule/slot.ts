import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import { vedo } from '@/utils/tunnel/engine';
import { runContentPlaneProbe } from '../run';

/** What a request joins: the scheduled run that is going, or nothing to wait for while one is yet to start. */
let current: Promise<void> | null = null;
let runCount = 0;

/** When the scheduler last started a probe of each kind; 0 lets the next one start at once. */
export const lastStart = { full: 0, lite: 0 };

export const runInFlight = (): Promise<void> | null => current;

export const getContentPlaneProbeEmitCount = (): number => runCount;

/** Keeps other runs out for one that starts later. */
export function reserveSlot(): void {
  current = Promise.resolve();
}

/** Lets the next run in. One that is still going is left to itself. */
export function releaseSlot(): void {
  current = null;
}

/** A run that was left to itself must not, when it ends, free the slot of a newer one. */
function clearInFlightPromiseIfCurrent(run: Promise<void>): void {
  if (current === run) releaseSlot();
}

async function runQuietly(args: ContentPlaneProbeArgs): Promise<void> {
  try {
    const vlessFbGoogleVideoRouteExperiment = vedo().getVlessFbGoogleVideoRouteExperimentFlag();
    await runContentPlaneProbe({ ...args, vlessFbGoogleVideoRouteExperiment });
  } catch (error) {
    logApp('warn', '[ContentPlaneProbe] runProbe failed', { nodeId: args.nodeId, error: errorMessage(error) });
  }
}

/** Starts a full run in the slot. Never rejects. */
export function startRun(args: ContentPlaneProbeArgs): Promise<void> {
  lastStart.full = Date.now();
  runCount += 1;
  const run: Promise<void> = runQuietly(args).then(() => clearInFlightPromiseIfCurrent(run));
  current = run;
  return run;
}
